import { failureOf } from '@zolt/agent-protocol/failures';
import type { Translate } from './page';

/**
 * What a failure means for the student, whether it comes as an error or as a record that tells of one. Nobody has
 * written a text for the others; their message is for the log.
 */
export function failureText(t: Translate, told: unknown): string {
  const failure = failureOf(told);
  if (failure) return t(`error.${failure.code}`, { ...failure });
  console.error('A failure without a text:', told);
  return t('error.unknown');
}

/** It has begun, and the main process brings the rest by itself. */
export function isFinishedLater(error: unknown): boolean {
  return failureOf(error)?.code === 'finishedLater';
}
