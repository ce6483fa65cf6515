import { isRecord } from './records';

/**
 * Why something was not done, for the student. Each code has its text in the catalogue, under "error." and the code;
 * the other members fill that text.
 */
export type Failure =
  | { code: SimpleCode }
  /** Sizes in MB. */
  | { code: 'fileTooLarge' | 'tooMuchAtOnce'; max: number }
  | { code: 'fileTooLargeToPublish'; file: string; size: string; max: number }
  | { code: 'filesTooLargeToPublish'; file: string; size: string; max: number; others: string };

export type FailureCode = Failure['code'];

type SimpleCode =
  // The computer
  | 'diskFull'
  | 'noRights'
  // Zolt's services
  | 'unreachable'
  | 'serviceTrouble'
  | 'signInAgain'
  | 'creditsUsedUp'
  // Chats
  | 'attachmentsNotSaved'
  | 'chatLeft'
  | 'chatNotLoaded'
  | 'chatTooLong'
  | 'answerEndless'
  | 'workLimitReached'
  // Files
  | 'fileEmpty'
  | 'fileGone'
  | 'fileNameRefused'
  | 'filePlaceRefused'
  | 'fileUnreadable'
  // Projects
  | 'cloudCopyGone'
  | 'finishedLater'
  | 'folderGone'
  | 'folderHoldsApp'
  | 'folderHoldsProjects'
  | 'folderOfAnother'
  | 'noProject'
  | 'projectLeft'
  | 'projectsLoading'
  // Publishing
  | 'buildFailed'
  | 'nothingToPublish'
  | 'publishStopped'
  | 'siteTooLarge';

/** What the system's own errors mean, by their code. */
const SYSTEM_FAILURES: Readonly<Record<string, FailureCode & SimpleCode>> = {
  EACCES: 'noRights',
  EDQUOT: 'diskFull',
  ENOSPC: 'diskFull',
  EPERM: 'noRights',
  EROFS: 'noRights',
};

/** An error that a student can meet. Its message is for the log, the agent and paired web pages. */
export function failureError(message: string, failure: Failure, options?: ErrorOptions): Error {
  return Object.assign(new Error(message, options), { failure });
}

/** What an error, or a record that tells of one, means for the student; nothing when nobody has said. */
export function failureOf(told: unknown): Failure | undefined {
  if (!isRecord(told)) return undefined;
  const { failure, code, cause } = told as { failure?: Failure; code?: unknown; cause?: unknown };
  if (failure) return failure;
  if (typeof code === 'string' && Object.hasOwn(SYSTEM_FAILURES, code)) {
    return { code: SYSTEM_FAILURES[code] as SimpleCode };
  }
  return failureOf(cause);
}
