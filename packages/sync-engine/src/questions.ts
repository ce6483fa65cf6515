import type { ConflictDecision, ConflictPair } from './comparison/classification';
import type { RemoteFile } from './platform/platform-records';
import type { ProjectJob } from './project-job';

/** Asks which side wins. The hash is that of the local file. What loses has become a version when the answer comes. */
export type Ask = (pair: ConflictPair, hash?: string) => Promise<ConflictDecision>;

/** A file of the platform, with what the folder has in its place. */
export interface ComparedPair extends Pick<ConflictPair, 'remote' | 'wasHere'> {
  hash: string | undefined;
}

export interface Questions {
  /** For one look at both sides. */
  about(pairs: () => Iterable<ComparedPair>): Ask;
  /** Whether nobody has decided yet about a file that the folder lacks. */
  isOpen(remote: RemoteFile): boolean;
}

/** An answer came so long after the look that another computer may have gone on. */
export class LateAnswer extends Error {}

const LATE_ANSWER_MS = 10_000;

/** An answer that takes until tomorrow counts only while both sides are still the ones that were asked about. */
export function createQuestions({
  decide,
  unanswered,
  keepFiles,
}: Pick<ProjectJob, 'decide' | 'unanswered' | 'keepFiles'>): Questions {
  const answers = new Map<string, ConflictDecision>();

  async function askAnew(pair: ConflictPair, hash: string | undefined, pairs: () => Iterable<ComparedPair>) {
    const answer = await decide(pair);
    const { decision, isForAll } =
      typeof answer === 'string' ? { decision: answer, isForAll: false } : answer;
    answers.set(keyOf(pair.remote, hash), decision);
    for (const other of isForAll ? pairs() : []) {
      const isSameCase =
        other.wasHere === pair.wasHere && (other.hash === undefined) === (hash === undefined);
      if (isSameCase) answers.set(keyOf(other.remote, other.hash), decision);
    }
    return decision;
  }

  return {
    about(pairs) {
      const lookedAt = Date.now();
      let keeping: ReturnType<typeof keepFiles> | undefined; // one version holds both sides of all files

      async function isKept({ relPath, local }: ConflictPair, decision: ConflictDecision): Promise<boolean> {
        if (decision === 'keep_remote' && !local) return true; // nothing is replaced
        keeping ??= keepFiles();
        const { version, refused } = await keeping;
        return version !== null && !refused.includes(relPath);
      }

      return async (pair, hash) => {
        const key = keyOf(pair.remote, hash);
        if (unanswered.has(key)) return 'keep_both';
        let decision = answers.get(key);
        if (!decision) {
          decision = await askAnew(pair, hash, pairs);
          if (decision !== 'keep_both' && Date.now() - lookedAt > LATE_ANSWER_MS) throw new LateAnswer();
        }
        if (decision !== 'keep_both' && (await isKept(pair, decision))) return decision;
        unanswered.add(key);
        return 'keep_both';
      };
    },
    isOpen: (remote) => unanswered.has(keyOf(remote)),
  };
}

function keyOf({ path, updatedAt }: RemoteFile, hash = ''): string {
  return [path, updatedAt, hash].join('\n');
}
