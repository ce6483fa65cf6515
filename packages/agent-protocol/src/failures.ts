import { errorMessageOf } from './errors';
import { isRecord } from './records';

/**
 * Why something failed, as the student is told. The message catalogue holds the text under a key such as
 * "error.diskFull". The other members fill its placeholders.
 */
export type Failure =
  | { code: SimpleCode }
  /** `max` is in MB. */
  | { code: 'fileTooLarge' | 'tooMuchAtOnce'; max: number }
  | { code: 'fileTooLargeForCloud' | 'fileNotTaken' | 'fileNotGiven'; file: string }
  | { code: 'fileTooLargeToPublish'; file: string; size: string; max: number }
  | { code: 'filesTooLargeToPublish'; file: string; size: string; max: number; others: string }
  | { code: 'skillInTheWay'; other: string }
  | { code: 'skillSetAside'; folder: string };

export type FailureCode = Failure['code'];

/** Describes an error where the error object itself can't be passed on, such as in messages to the page. */
export interface FailureReport {
  errorMessage: string;
  failure?: Failure | undefined;
}

/** Codes whose text has no placeholders. */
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

/** Maps error codes of the operating system to failures. */
const SYSTEM_FAILURES: Readonly<Record<string, SimpleCode>> = {
  EACCES: 'noRights',
  EBUSY: 'noRights',
  EDQUOT: 'diskFull',
  ENAMETOOLONG: 'fileNameRefused',
  ENOSPC: 'diskFull',
  EPERM: 'noRights',
  EROFS: 'noRights',
};

/**
 * Creates an error that the student may see. `message` is for the log, the agent and paired web pages; the student
 * reads the text for `why`.
 */
export function failureError(message: string, why: SimpleCode | Failure, options?: ErrorOptions): Error {
  const failure: Failure = typeof why === 'string' ? { code: why } : why;
  return Object.assign(new Error(message, options), { failure });
}

/**
 * Returns the failure that explains an error, or a report of one, to the student. Also searches the causes of the
 * error.
 */
export function failureOf(error: unknown): Failure | undefined {
  if (!isRecord(error)) return undefined;
  const { failure, code, cause } = error as { failure?: Failure; code?: unknown; cause?: unknown };
  if (failure) return failure;
  if (typeof code === 'string' && Object.hasOwn(SYSTEM_FAILURES, code)) {
    return { code: SYSTEM_FAILURES[code] as SimpleCode };
  }
  return failureOf(cause);
}

export function reportOf(error: unknown): FailureReport {
  return { errorMessage: errorMessageOf(error), failure: failureOf(error) };
}
