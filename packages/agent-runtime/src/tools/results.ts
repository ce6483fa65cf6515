import type { ToolContentItem } from '@zolt/agent-protocol/conversation';

/** Result of a tool call that ended because the student stopped the turn. */
export const STOPPED = '취소되었습니다.';

/** Marks the result of a terminal command that the student stopped. */
export const STOPPED_COMMAND = 'stopped by the student';

const STOP_MESSAGE = new RegExp(`^(취소되었습니다|\\$ [^]*?\\n\\(cwd=.*, ${STOPPED_COMMAND})`);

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
