import { allMessagesOf } from '@zolt/runner-core/messages/earlier-messages';
import { mediaIdOf, type StoredConversation } from './media-store';

/** Returns the media ids of all pictures in the student's messages, also in one that is not sent yet. */
export function sentPicturesIn(conversation: StoredConversation): string[] {
  const sent = allMessagesOf(conversation)
    .flatMap((message) => (message.role === 'user' ? message.content : []))
    .filter((block) => block.type === 'image');
  const waiting = conversation.unsentMessage?.attachments?.filter(({ kind }) => kind === 'image') ?? [];
  return [...sent, ...waiting].map((image) => ('mediaId' in image ? image.mediaId : mediaIdOf(image.data)));
}
