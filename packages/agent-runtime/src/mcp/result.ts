import { isSupportedImageMediaType, type ToolContentItem } from '@zolt/agent-protocol/conversation';
import { isRecord } from '@zolt/agent-protocol/records';
import { cutText } from '@zolt/agent-protocol/whole-characters';
import { jsonTextOf } from '@zolt/runner-core/json-text';
import { errorResult, textResult } from '../tools/results';

/** As much as the agent reads of a file at once: a longer answer could leave no room for the conversation. */
const MAX_ANSWER_CHARS = 60_000;

/** Shows a server's answer to the model; what this app does not know stands there as JSON. */
export function renderMcpResult(answer: unknown): ToolContentItem[] {
  const { content, isError } = isRecord(answer) ? answer : {};
  const say = isError === true ? errorResult : textResult;
  if (!Array.isArray(content)) return shorten(say(jsonTextOf(answer) ?? 'null'));
  const items = content.flatMap((element: unknown) => {
    if (isRecord(element) && element.type === 'text' && typeof element.text === 'string') {
      return say(element.text);
    }
    return imageOf(element) ?? textResult(jsonTextOf(element) ?? 'null');
  });
  return items.length > 0 ? shorten(items) : textResult('(no content)');
}

/** Nothing for a kind of image that model services refuse, and with it the conversation that holds it. */
function imageOf(element: unknown): ToolContentItem[] | undefined {
  if (!isRecord(element) || element.type !== 'image' || typeof element.data !== 'string') return undefined;
  const { data, mimeType } = element;
  const mediaType = typeof mimeType === 'string' && mimeType ? mimeType : 'image/png';
  return isSupportedImageMediaType(mediaType) ? [{ type: 'image', mediaType, data }] : undefined;
}

function shorten(items: ToolContentItem[]): ToolContentItem[] {
  let room = MAX_ANSWER_CHARS;
  for (const [index, item] of items.entries()) {
    const text = item.type === 'text' ? item.text : item.type === 'error' ? item.message : '';
    if (text.length > room) {
      const say = item.type === 'error' ? errorResult : textResult;
      return [...items.slice(0, index), ...say(`${cutText(text, room)}\n[...truncated]`)];
    }
    room -= text.length;
  }
  return items;
}
