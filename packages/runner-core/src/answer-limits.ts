import type { ProviderEvent } from './engine-types';

// Far more than a model says in one answer. A stream that exceeds these limits is endless or malicious.
export const MAX_ANSWER_CHARS = 2_000_000;
export const MAX_CALLS_PER_ANSWER = 200;
/** Counted for each event in addition to its text, because even empty events cost processing time. */
const EVENT_CHARS = 8;
/**
 * Limits the nesting of a tool call's input. Far deeper values can be parsed, but neither copied nor written as JSON.
 */
export const MAX_INPUT_DEPTH = 200;

/** Call this with each event of one answer. Returns an error message once the answer exceeds a limit. */
export type AnswerLimits = (event: ProviderEvent) => string | undefined;

export function createAnswerLimits(): AnswerLimits {
  let chars = 0;
  let calls = 0;
  return (event) => {
    chars += EVENT_CHARS;
    if (event.type === 'assistant_text_delta' || event.type === 'reasoning_delta') {
      chars += event.text.length;
    } else if (event.type === 'tool_use') {
      calls += 1;
      if (calls > MAX_CALLS_PER_ANSWER)
        return `The model called more than ${MAX_CALLS_PER_ANSWER} tools at once.`;
      const inputChars = charsOf(event.input, MAX_INPUT_DEPTH);
      if (inputChars === undefined) return 'The model called a tool with input that is nested too deeply.';
      chars += inputChars;
    }
    return chars > MAX_ANSWER_CHARS ? 'The answer of the model does not end.' : undefined;
  };
}

/** Returns the approximate length of a value as JSON. Undefined if the value is nested too deeply. */
function charsOf(value: unknown, depth: number): number | undefined {
  if (typeof value === 'string') return value.length;
  if (typeof value !== 'object' || value === null) return 1;
  if (depth === 0) return undefined;
  let chars = 2;
  for (const [key, member] of Object.entries(value)) {
    const memberChars = charsOf(member, depth - 1);
    if (memberChars === undefined) return undefined;
    chars += key.length + memberChars;
  }
  return chars;
}
