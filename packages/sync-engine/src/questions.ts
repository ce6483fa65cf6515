import type { ConflictDecision, ConflictPair, ConflictPolicy } from './comparison/classification';
import type { RemoteFile } from './platform/platform-records';

/** Asks which side wins. The hash is that of the local file. */
export type Ask = (pair: ConflictPair, hash?: string) => Promise<ConflictDecision>;

export interface Questions {
  /** For one look at both sides. `pairs` are all files of the platform, with what the folder has in their place. */
  about(pairs: () => Iterable<[remote: RemoteFile, hash: string | undefined]>): Ask;
}

/** An answer took so long that another computer may have gone on. */
export class LateAnswer extends Error {}

const LATE_ANSWER_MS = 10_000;

/** An answer that takes until tomorrow counts only while both sides are still the ones that were asked about. */
export function createQuestions(decide: ConflictPolicy): Questions {
  const answers = new Map<string, ConflictDecision>();
  return {
    about: (pairs) => async (pair, hash) => {
      const known = answers.get(keyOf(pair.remote, hash));
      if (known) return known;
      const askedAt = Date.now();
      const answer = await decide(pair);
      const { decision, isForAll } =
        typeof answer === 'string' ? { decision: answer, isForAll: false } : answer;
      answers.set(keyOf(pair.remote, hash), decision);
      for (const [remote, otherHash] of isForAll ? pairs() : []) {
        const isSameCase = (otherHash === undefined) === (hash === undefined);
        if (isSameCase) answers.set(keyOf(remote, otherHash), decision);
      }
      if (Date.now() - askedAt > LATE_ANSWER_MS) throw new LateAnswer();
      return decision;
    },
  };
}

function keyOf({ path, updatedAt }: RemoteFile, hash = ''): string {
  return [path, updatedAt, hash].join('\n');
}
