import type { ConflictDecision, ConflictPair } from './comparison/classification';
import type { RemoteFile } from './platform/platform-records';
import type { ProjectJob } from './project-job';
import { noteWayBack } from './way-back';

/**
 * Asks which copy of a file wins. Returns the decision once a version contains the losing copy. `hash` is the local
 * file's.
 */
export type Ask = (pair: ConflictPair, hash?: string) => Promise<ConflictDecision>;

/** A platform file and the hash of the local file at its path. */
export interface ComparedPair extends Pick<ConflictPair, 'remote' | 'wasHere'> {
  hash: string | undefined;
}

export interface Questions {
  /** Returns the function that asks the questions of one comparison. */
  about(pairs: () => Iterable<ComparedPair>): Ask;
  /** Whether the question about the platform's copy and the local file with this hash is unanswered. */
  isOpen(remote: RemoteFile, hash?: string): boolean;
  /** Whether the last comparison left a question open. */
  areOpen(): boolean;
}

/** Thrown if an answer came so late that another computer may have changed files meanwhile. */
export class LateAnswer extends Error {}

const LATE_ANSWER_MS = 10_000;

/** Remembers the answers. A late answer counts only if neither copy has changed since the question. */
export function createQuestions(job: ProjectJob): Questions {
  const { decide, unanswered, keepFiles } = job;
  const answers = new Map<string, ConflictDecision>();
  let areOpen = false;

  async function askPolicy(
    pair: ConflictPair,
    hash: string | undefined,
    pairs: () => Iterable<ComparedPair>,
  ) {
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
      const comparedAt = Date.now();
      areOpen = false;
      let keeping: ReturnType<typeof keepFiles> | undefined; // one version is enough for all files

      /** Saves the losing copy in a version, or in its parent if it is the platform's. False if no version was made. */
      async function keepLoser({ local }: ConflictPair, decision: ConflictDecision): Promise<boolean> {
        if (decision === 'keep_remote' && !local) return true; // no local file is replaced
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
          decision = await askPolicy(pair, hash, pairs);
          if (decision !== 'keep_both' && Date.now() - comparedAt > LATE_ANSWER_MS) throw new LateAnswer();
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

/** Returns a key for the question, which stays the same until one of the two copies changes. */
export function questionOf({ path, updatedAt }: RemoteFile, hash = ''): string {
  return [path, updatedAt, hash].join('\n');
}
