import { isSupportedImageMediaType, type ToolContentItem } from '@zolt/agent-protocol/conversation';
import { isRecord } from '@zolt/agent-protocol/records';
import { cutText } from '@zolt/agent-protocol/whole-characters';
import { jsonTextOf } from '@zolt/runner-core/json-text';
import { errorResult, textResult } from '../tools/results';

/** As much as the agent reads of a file at once: a longer answer could leave no room for the conversation. */
const MAX_ANSWER_CHARS = 60_000;
const MAX_PICTURES = 5;
const MAX_TYPE_CHARS = 80;
const MAX_PICTURE_CHARS = 7_000_000; // 5 MB in base64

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

/** Model services refuse other kinds of images, and with them the conversation that holds one. */
function imageOf(element: unknown): ToolContentItem[] | undefined {
  if (!isRecord(element) || element.type !== 'image' || typeof element.data !== 'string') return undefined;
  const { mimeType } = element;
  const given = typeof mimeType === 'string' && mimeType ? mimeType : 'image/png';
  const mediaType = given === 'image/jpg' ? 'image/jpeg' : given;
  if (isSupportedImageMediaType(mediaType)) {
    // Servers break the lines of a long text; a stored picture is found again by its text without them.
    const data = Buffer.from(element.data, 'base64').toString('base64');
    return [{ type: 'image', mediaType, data }];
  }
  return textResult(`[a picture was left out: ${cutText(mediaType, MAX_TYPE_CHARS)} cannot be shown]`);
}

/** Cuts texts to what a conversation has room for, and leaves out pictures that are too many or too large. */
export function shorten(items: ToolContentItem[]): ToolContentItem[] {
  let room = MAX_ANSWER_CHARS;
  let pictures = 0;
  const kept: ToolContentItem[] = [];
  for (const item of items) {
    if (item.type === 'image') {
      const fits = ++pictures <= MAX_PICTURES && item.data.length <= MAX_PICTURE_CHARS;
      kept.push(...(fits ? [item] : textResult('[a picture was left out]')));
      continue;
    }
    const text = item.type === 'text' ? item.text : item.type === 'error' ? item.message : '';
    if (text.length > room) {
      const say = item.type === 'error' ? errorResult : textResult;
      return [...kept, ...say(`${cutText(text, room)}\n[...truncated]`)];
    }
    room -= text.length;
    kept.push(item);
  }
  return kept;
}
