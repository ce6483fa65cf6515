import type { HydratedAttachment } from '@zolt/agent-runtime/protocol/chat';
import type { Translate } from '../page';
import { createPart } from '../widgets/dom';

export type BubbleAttachment = HydratedAttachment | NewAttachment;

export interface NewAttachment {
  kind: 'image' | 'file';
  fileName: string;
  mediaType: string;
  sizeBytes: number;
  previewUrl?: string;
}

export interface FileAttachmentInfo {
  fileName: string;
  mediaType?: string;
  sizeBytes?: number;
}

const KB = 1024;
const MB = 1024 * KB;
const MAX_EXTENSION_CHARS = 5;

/** The student's bubble: attachments in a grid, the text under them. */
export function createUserMessage(
  t: Translate,
  text: string,
  attachments: readonly BubbleAttachment[] = [],
): HTMLElement {
  const body = createPart('div', 'message-body');
  if (attachments.length > 0) {
    const grid = createPart('div', 'message-attachments');
    grid.append(...attachments.map((attachment) => createAttachment(t, attachment)));
    body.append(grid);
  }
  if (text !== '') body.append(createPart('div', 'message-text', text));
  const bubble = createPart('div', 'message user');
  bubble.role = 'group';
  bubble.ariaLabel = t('stream.byStudent');
  bubble.append(body);
  return bubble;
}

export function createFileAttachmentBody(t: Translate, attachment: FileAttachmentInfo): HTMLElement {
  const names = createPart('span', 'file-attachment-text');
  names.append(
    createPart('span', 'file-attachment-name', attachment.fileName),
    createPart('span', 'file-attachment-meta', describeFile(t, attachment)),
  );
  const body = createPart('span', 'file-attachment-body');
  body.append(createPart('span', 'file-attachment-icon', extensionLabel(attachment.fileName)), names);
  return body;
}

function createAttachment(t: Translate, attachment: BubbleAttachment): HTMLElement {
  const fileName = 'fileName' in attachment ? attachment.fileName : '';
  if ('previewUrl' in attachment && attachment.previewUrl !== undefined) {
    const image = createPart('img', 'message-image');
    image.src = attachment.previewUrl;
    image.alt = fileName || t('composer.image');
    image.title = fileName;
    return image;
  }
  const box = createPart('div', 'file-attachment');
  box.title = 'relativePath' in attachment ? attachment.relativePath : fileName;
  box.append(createFileAttachmentBody(t, { ...attachment, fileName }));
  return box;
}

function describeFile(t: Translate, { mediaType, sizeBytes }: FileAttachmentInfo): string {
  if (sizeBytes !== undefined) return formatSize(sizeBytes);
  return mediaType && mediaType !== 'application/octet-stream' ? mediaType : t('attach.file');
}

function formatSize(bytes: number): string {
  if (bytes < KB) return `${bytes} B`;
  return bytes < MB ? `${Math.ceil(bytes / KB)} KB` : `${(bytes / MB).toFixed(1)} MB`;
}

function extensionLabel(fileName: string): string {
  const extension = fileName.includes('.') ? fileName.slice(fileName.lastIndexOf('.') + 1) : '';
  const label = extension.replace(/[^a-z0-9]/gi, '').toUpperCase();
  return label.slice(0, MAX_EXTENSION_CHARS) || 'FILE';
}
