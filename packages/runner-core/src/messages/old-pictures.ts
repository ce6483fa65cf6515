import type { ContentBlock, ConversationMessage, TextBlock } from '@zolt/agent-protocol/conversation';

const MAX_PICTURE_BYTES = 25 * 1024 * 1024;
const BYTES_PER_BASE64_CHAR = 3 / 4;
const LEFT_OUT: TextBlock = { type: 'text', text: '[An earlier picture was left out to save room.]' };

/**
 * Replaces the oldest pictures with a line of text if all pictures together are too large for a request. Each request
 * sends the whole conversation again.
 */
export function withoutOldPictures(messages: ConversationMessage[]): ConversationMessage[] {
  const tooOld = new Set<ContentBlock>();
  let bytes = 0;
  for (const block of messages.flatMap(({ content }): ContentBlock[] => content).reverse()) {
    if (block.type !== 'image') continue;
    bytes += block.data.length * BYTES_PER_BASE64_CHAR;
    if (bytes > MAX_PICTURE_BYTES) tooOld.add(block);
  }
  if (tooOld.size === 0) return messages;
  return messages.map((message) => {
    const content = message.content.map((block) => (tooOld.has(block) ? LEFT_OUT : block));
    return { ...message, content } as ConversationMessage;
  });
}
