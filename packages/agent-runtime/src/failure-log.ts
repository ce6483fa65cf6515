import { type Failure, failureOf } from '@zolt/agent-protocol/failures';

/** What a failure means for the student. Where nobody has said, they get one general sentence, and the log the rest. */
export function explain(what: string, told: unknown): Failure | undefined {
  const failure = failureOf(told);
  if (!failure) console.error(`[ZOLT] ${what} failed:`, told);
  return failure;
}
