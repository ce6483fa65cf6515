import type { ProviderEvent } from './engine-types';

// Far above what a model can say in one answer: whoever gets there never ends, or means harm.
export const MAX_ANSWER_CHARS = 2_000_000;
export const MAX_CALLS_PER_ANSWER = 200;
/** What an event counts besides its text: it is work for everybody who hears of it. */
const EVENT_CHARS = 8;
/** Deeper values can be read, but neither copied nor written as JSON. */
export const MAX_INPUT_DEPTH = 200;

/** Looks at the events of one answer in turn; answers why it must not go on, or nothing. */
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

/** About the length of a JSON value; nothing when it is nested more deeply than allowed. */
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
