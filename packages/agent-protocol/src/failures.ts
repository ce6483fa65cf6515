import { errorMessageOf } from './errors';
import { isRecord } from './records';

/**
 * Why something was not done, for the student. Each code has its text in the catalogue, under "error." and the code;
 * the other members fill that text.
 */
export type Failure =
  | { code: SimpleCode }
  /** Sizes in MB. */
  | { code: 'fileTooLarge' | 'tooMuchAtOnce'; max: number }
  | { code: 'fileTooLargeForCloud' | 'fileNotTaken' | 'fileNotGiven'; file: string }
  | { code: 'fileTooLargeToPublish'; file: string; size: string; max: number }
  | { code: 'filesTooLargeToPublish'; file: string; size: string; max: number; others: string }
  | { code: 'skillInTheWay'; other: string }
  | { code: 'skillSetAside'; folder: string };

export type FailureCode = Failure['code'];

/** What is told of an error where it can't go itself. */
export interface FailureReport {
  errorMessage: string;
  failure?: Failure | undefined;
}

/** Those whose text names nothing. */
export type SimpleCode =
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
  | 'answerUnusable'
  | 'planMissing'
  | 'planNotSaved'
  | 'stillWorking'
  | 'stopped'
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
  // Previews
  | 'packagesMissing'
  | 'serverSilent'
  // Skills
  | 'skillDamaged'
  | 'skillFolderHoldsProject'
  | 'skillFolderInvalid'
  | 'skillGone'
  | 'skillInstalled'
  | 'skillNotFromLibrary'
  | 'skillOfZolt'
  | 'skillsUnreachable'
  // Publishing
  | 'buildFailed'
  | 'nothingToPublish'
  | 'publishStopped'
  | 'publishFolderGone'
  | 'siteTooLarge';

/** What the system's own errors mean, by their code. */
const SYSTEM_FAILURES: Readonly<Record<string, SimpleCode>> = {
  EACCES: 'noRights',
  EBUSY: 'noRights',
  EDQUOT: 'diskFull',
  ENAMETOOLONG: 'fileNameRefused',
  ENOSPC: 'diskFull',
  EPERM: 'noRights',
  EROFS: 'noRights',
};

/** An error that a student can meet. Its message is for the log, the agent and paired web pages. */
export function failureError(message: string, why: SimpleCode | Failure, options?: ErrorOptions): Error {
  const failure: Failure = typeof why === 'string' ? { code: why } : why;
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

export function reportOf(error: unknown): FailureReport {
  return { errorMessage: errorMessageOf(error), failure: failureOf(error) };
}
