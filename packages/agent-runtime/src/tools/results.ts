import type { ToolContentItem } from '@zolt/agent-protocol/conversation';

/** What a call answers that ended because the student has stopped the turn. */
export const STOPPED = '취소되었습니다.';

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
