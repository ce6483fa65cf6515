import type { ConflictDecision, ConflictPair } from './comparison/classification';
import type { RemoteFile } from './platform/platform-records';
import type { ProjectJob } from './project-job';
import { noteWayBack } from './way-back';

/** Asks which side wins. The hash is that of the local file. What loses has become a version when the answer comes. */
export type Ask = (pair: ConflictPair, hash?: string) => Promise<ConflictDecision>;

/** A file of the platform, with what the folder has in its place. */
export interface ComparedPair extends Pick<ConflictPair, 'remote' | 'wasHere'> {
  hash: string | undefined;
}

export interface Questions {
  /** For one look at both sides. */
  about(pairs: () => Iterable<ComparedPair>): Ask;
  /** Whether nobody has decided yet between this copy and the local one of that hash, or none. */
  isOpen(remote: RemoteFile, hash?: string): boolean;
  /** Whether the last look has left a question open. */
  areOpen(): boolean;
}

/** An answer came so long after the look that another computer may have gone on. */
export class LateAnswer extends Error {}

const LATE_ANSWER_MS = 10_000;

/** An answer that takes until tomorrow counts only while both sides are still the ones that were asked about. */
export function createQuestions(job: ProjectJob): Questions {
  const { decide, unanswered, keepFiles } = job;
  const answers = new Map<string, ConflictDecision>();
  let areOpen = false;

  async function askAnew(pair: ConflictPair, hash: string | undefined, pairs: () => Iterable<ComparedPair>) {
    const answer = await decide(pair);
    const { decision, isForAll } =
      typeof answer === 'string' ? { decision: answer, isForAll: false } : answer;
    answers.set(questionOf(pair.remote, hash), decision);
    for (const other of isForAll ? pairs() : []) {
      const isSameCase =
        other.wasHere === pair.wasHere && (other.hash === undefined) === (hash === undefined);
      if (isSameCase) answers.set(questionOf(other.remote, other.hash), decision);
    }
    return decision;
  }

  return {
    about(pairs) {
      const lookedAt = Date.now();
      areOpen = false;
      let keeping: ReturnType<typeof keepFiles> | undefined; // one version holds both sides of all files

      /** False without a version that holds the platform's copy. */
      async function keepLoser({ local }: ConflictPair, decision: ConflictDecision): Promise<boolean> {
        if (decision === 'keep_remote' && !local) return true; // nothing is replaced
        keeping ??= keepFiles();
        const { version } = await keeping;
        if (!version) return false;
        if (decision === 'keep_remote') await noteWayBack(job, version);
        return true;
      }

      return async (pair, hash) => {
        const key = questionOf(pair.remote, hash);
        let decision = unanswered.has(key) ? 'keep_both' : answers.get(key);
        if (!decision) {
          decision = await askAnew(pair, hash, pairs);
          if (decision !== 'keep_both' && Date.now() - lookedAt > LATE_ANSWER_MS) throw new LateAnswer();
        }
        if (decision !== 'keep_both' && (await keepLoser(pair, decision))) return decision;
        unanswered.add(key);
        areOpen = true;
        return 'keep_both';
      };
    },
    isOpen: (remote, hash) => unanswered.has(questionOf(remote, hash)),
    areOpen: () => areOpen,
  };
}

/** Names what is asked: the same copies on both sides make the same question. */
export function questionOf({ path, updatedAt }: RemoteFile, hash = ''): string {
  return [path, updatedAt, hash].join('\n');
}
