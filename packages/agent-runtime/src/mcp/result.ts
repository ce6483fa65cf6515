import { isSupportedImageMediaType, type ToolContentItem } from '@zolt/agent-protocol/conversation';
import { isRecord } from '@zolt/agent-protocol/records';
import { cutText } from '@zolt/agent-protocol/whole-characters';
import { jsonTextOf } from '@zolt/runner-core/json-text';
import { errorResult, textResult } from '../tools/results';

/** The same limit as for reading a file. A longer answer could fill the model's context. */
const MAX_ANSWER_CHARS = 60_000;
const MAX_PICTURES = 5;
const MAX_TYPE_CHARS = 80;
const MAX_PICTURE_CHARS = 7_000_000; // 5 MB in base64

/** Converts a tool's answer into content for the model. Unknown kinds of content become JSON. */
export function renderMcpResult(answer: unknown): ToolContentItem[] {
  const { content, isError } = isRecord(answer) ? answer : {};
  const toResult = isError === true ? errorResult : textResult;
  if (!Array.isArray(content)) return shorten(toResult(jsonTextOf(answer) ?? 'null'));
  const items = content.flatMap((element: unknown) => {
    if (isRecord(element) && element.type === 'text' && typeof element.text === 'string') {
      return toResult(element.text);
    }
    return imageOf(element) ?? textResult(jsonTextOf(element) ?? 'null');
  });
  return items.length > 0 ? shorten(items) : textResult('(no content)');
}

/**
 * Returns undefined if the element is not an image. Replaces an image of an unsupported type with a note, because model
 * services would reject the whole conversation.
 */
function imageOf(element: unknown): ToolContentItem[] | undefined {
  if (!isRecord(element) || element.type !== 'image' || typeof element.data !== 'string') return undefined;
  const { mimeType } = element;
  const given = typeof mimeType === 'string' && mimeType ? mimeType : 'image/png';
  const mediaType = given === 'image/jpg' ? 'image/jpeg' : given;
  if (isSupportedImageMediaType(mediaType)) {
    // Removes the line breaks that some servers put into base64: a stored image is found by its exact text.
    const data = Buffer.from(element.data, 'base64').toString('base64');
    return [{ type: 'image', mediaType, data }];
  }
  return textResult(`[a picture was left out: ${cutText(mediaType, MAX_TYPE_CHARS)} cannot be shown]`);
}

/** Truncates long texts, and leaves out images that are too many or too large. */
export function shorten(items: ToolContentItem[]): ToolContentItem[] {
  let remainingChars = MAX_ANSWER_CHARS;
  let pictures = 0;
  const kept: ToolContentItem[] = [];
  for (const item of items) {
    if (item.type === 'image') {
      const fits = ++pictures <= MAX_PICTURES && item.data.length <= MAX_PICTURE_CHARS;
      kept.push(...(fits ? [item] : textResult('[a picture was left out]')));
      continue;
    }
    const text = item.type === 'text' ? item.text : item.type === 'error' ? item.message : '';
    if (text.length > remainingChars) {
      const toResult = item.type === 'error' ? errorResult : textResult;
      return [...kept, ...toResult(`${cutText(text, remainingChars)}\n[...truncated]`)];
    }
    remainingChars -= text.length;
    kept.push(item);
  }
  return kept;
}
