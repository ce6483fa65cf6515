import { allMessagesOf } from '@zolt/runner-core/messages/earlier-messages';
import { mediaIdOf, type StoredConversation } from './media-store';

/** The media ids of all pictures that came with the student's messages. */
export function sentPicturesIn(conversation: StoredConversation): string[] {
  return allMessagesOf(conversation)
    .flatMap((message) => (message.role === 'user' ? message.content : []))
    .flatMap((block) => {
      if (block.type !== 'image') return [];
      return 'mediaId' in block ? block.mediaId : mediaIdOf(block.data);
    });
}
