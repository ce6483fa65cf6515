import type { MessageAttachment } from '@zolt/agent-protocol/conversation';

/** An attachment of the message that is being written. */
export interface PendingAttachment extends Required<MessageAttachment> {
  id: string;
  sizeBytes: number;
  /** Only set for images. */
  previewUrl?: string;
}

type Content = Pick<PendingAttachment, 'fileName' | 'mediaType' | 'data'>;

/** Returns only the fields that the main process receives. */
export function messageAttachmentOf({
  kind,
  mediaType,
  data,
  fileName,
}: Required<MessageAttachment>): Required<MessageAttachment> {
  return { kind, mediaType, data, fileName };
}

/** Returns the number of bytes that a Base64 text encodes. */
export function base64ByteLength(text: string): number {
  const padding = /={0,2}$/.exec(text)?.[0].length ?? 0;
  return Math.max(0, Math.floor((text.length * 3) / 4) - padding);
}

export function hasDuplicateAttachment(pending: readonly Content[], candidate: Content): boolean {
  return pending.some(
    ({ fileName, mediaType, data }) =>
      fileName === candidate.fileName && mediaType === candidate.mediaType && data === candidate.data,
  );
}

/** Puts unsent attachments back before those that were added meanwhile, without duplicates. */
export function mergeRestoredAttachments<A extends Content>(sent: readonly A[], pending: readonly A[]): A[] {
  return [...sent.filter((attachment) => !hasDuplicateAttachment(pending, attachment)), ...pending];
}
