import type { ToolContentItem } from '@zolt/agent-protocol/conversation';

/**
 * A reloaded chat recognizes stopped tool calls by this beginning of their results, and shows other errors as failures.
 * Must not change, because stored conversations contain it.
 */
export const STOPPED_PREFIX = '취소되었습니다';

/** Result of a tool call that ended because the student stopped the turn. */
export const STOPPED = `${STOPPED_PREFIX}.`;

/** Marks the result of a terminal command that the student stopped. */
export const STOPPED_COMMAND = 'stopped by the student';

const STOP_MESSAGE = new RegExp(`^(${STOPPED_PREFIX}|\\$ [^]*?\\n\\(cwd=.*, ${STOPPED_COMMAND})`);

export const isStopMessage = (message: string) => STOP_MESSAGE.test(message);

export function textResult(text: string): ToolContentItem[] {
  return [{ type: 'text', text: withWholeCharacters(text) }];
}

/** Returns an error item, which marks the whole tool call as failed. */
export function errorResult(message: string): ToolContentItem[] {
  return [{ type: 'error', message: withWholeCharacters(message) }];
}

/** Replaces emojis that were cut in half. Some model services reject every conversation that contains half an emoji. */
function withWholeCharacters(text: string): string {
  return text.replace(/\p{Surrogate}/gu, '\uFFFD');
}
