import { inspect, stripVTControlCharacters } from 'node:util';
import { type Failure, failureOf } from '@zolt/agent-protocol/failures';

/** What a failure means for the student. Where nobody has said, they get one general sentence, and the log the rest. */
export function explain(what: string, told: unknown): Failure | undefined {
  const failure = failureOf(told);
  // File names are in it, which a command may have chosen so that the terminal obeys them.
  if (!failure) console.error(stripVTControlCharacters(`[ZOLT] ${what} failed: ${inspect(told)}`));
  return failure;
}
