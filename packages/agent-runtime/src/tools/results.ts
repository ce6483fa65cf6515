import type { ToolContentItem } from '@zolt/agent-protocol/conversation';

export function textResult(text: string): ToolContentItem[] {
  return [{ type: 'text', text }];
}

/** Marks the call as failed. */
export function errorResult(message: string): ToolContentItem[] {
  return [{ type: 'error', message }];
}
