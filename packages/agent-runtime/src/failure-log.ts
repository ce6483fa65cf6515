import { type Failure, failureOf } from '@zolt/agent-protocol/failures';

/**
 * Returns the failure that an error carries for the student. An error without one is logged: the student then gets a
 * general message.
 */
export function failureOrLog(what: string, error: unknown): Failure | undefined {
  const failure = failureOf(error);
  if (!failure) console.error(`[ZOLT] ${what} failed:`, error);
  return failure;
}
