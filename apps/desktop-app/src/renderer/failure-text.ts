import { failureOf } from '@zolt/agent-protocol/failures';
import type { Translate } from './page';

/**
 * Returns the text that explains a failure to the student. `cause` is an error or a record that contains the failure.
 * Unknown failures are logged, and the student gets a general text.
 */
export function failureText(t: Translate, cause: unknown): string {
  const failure = failureOf(cause);
  if (failure) return t(`error.${failure.code}`, { ...failure });
  console.error('A failure without a text:', cause);
  return t('error.unknown');
}

/** Whether the main process has begun the work and will finish it later by itself. */
export function isFinishedLater(error: unknown): boolean {
  return failureOf(error)?.code === 'finishedLater';
}
