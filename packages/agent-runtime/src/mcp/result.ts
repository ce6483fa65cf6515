import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { isRecord } from '@zolt/agent-protocol/records';
import { jsonTextOf } from '@zolt/runner-core/json-text';
import { errorResult, textResult } from '../tools/results';

/** Shows a server's answer to the model; what this app does not know stands there as JSON. */
export function renderMcpResult(answer: unknown): ToolContentItem[] {
  const { content, isError } = isRecord(answer) ? answer : {};
  const say = isError === true ? errorResult : textResult;
  if (!Array.isArray(content)) return say(jsonTextOf(answer) ?? 'null');
  const items = content.flatMap((element: unknown) => {
    if (isRecord(element) && element.type === 'text' && typeof element.text === 'string') {
      return say(element.text);
    }
    if (isRecord(element) && element.type === 'image' && typeof element.data === 'string') {
      return [imageOf(element.data, element.mimeType)];
    }
    return textResult(jsonTextOf(element) ?? 'null');
  });
  return items.length > 0 ? items : textResult('(no content)');
}

function imageOf(data: string, mimeType: unknown): ToolContentItem {
  return {
    type: 'image',
    mediaType: typeof mimeType === 'string' && mimeType ? mimeType : 'image/png',
    data,
  };
}
