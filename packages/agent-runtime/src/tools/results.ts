import type { ToolContentItem } from '@zolt/agent-protocol/conversation';

/** What a call answers that ended because the student has stopped the turn. */
export const STOPPED = '취소되었습니다.';

/** The same among the notes of a command. */
export const STOPPED_COMMAND = 'stopped by the student';

const TELLS_OF_STOP = new RegExp(`^(취소되었습니다|\\$ [^]*?\\n\\(cwd=.*, ${STOPPED_COMMAND})`);

export const tellsOfStop = (message: string) => TELLS_OF_STOP.test(message);

export function textResult(text: string): ToolContentItem[] {
  return [{ type: 'text', text: withWholeCharacters(text) }];
}

/** Marks the call as failed. */
export function errorResult(message: string): ToolContentItem[] {
  return [{ type: 'error', message: withWholeCharacters(message) }];
}

/** A limit may have cut an emoji in two; a strict service refuses every conversation that holds a half. */
function withWholeCharacters(text: string): string {
  return text.replace(/\p{Surrogate}/gu, '\uFFFD');
}
