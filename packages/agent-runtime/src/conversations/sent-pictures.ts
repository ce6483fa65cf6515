import { allMessagesOf } from '@zolt/runner-core/messages/earlier-messages';
import { mediaIdOf, type StoredConversation } from './media-store';

/** The media ids of all pictures that came with the student's messages, also with one that still waits. */
export function sentPicturesIn(conversation: StoredConversation): string[] {
  const sent = allMessagesOf(conversation)
    .flatMap((message) => (message.role === 'user' ? message.content : []))
    .filter((block) => block.type === 'image');
  const waiting = conversation.unsentMessage?.attachments?.filter(({ kind }) => kind === 'image') ?? [];
  return [...sent, ...waiting].map((image) => ('mediaId' in image ? image.mediaId : mediaIdOf(image.data)));
}
