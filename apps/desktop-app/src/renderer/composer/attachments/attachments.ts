import type { MessageAttachment } from '@zolt/agent-protocol/conversation';
import {
  ATTACHMENT_MAX_BYTES,
  ATTACHMENT_MAX_FILES,
  ATTACHMENT_MAX_TOTAL_BYTES,
} from '@zolt/agent-protocol/request-guards';
import { createFileAttachmentBody } from '../../conversation/user-message';
import type { Needs, PageModule } from '../../page';
import { createButton, createPart, setHidden } from '../../widgets/dom';
import { carriesFiles } from '../../widgets/dropped-files';
import {
  base64ByteLength,
  hasDuplicateAttachment,
  mergeRestoredAttachments,
  type PendingAttachment,
} from './attachment-utils';
import { ATTACH_IMAGE_TYPES, prepareImage, prepareRegularFile } from './prepare-attachment';

/** The pictures and files that go out with the next message. */
export interface Attachments {
  readonly hasAttachments: boolean;
  /** Whether files are still being read. A message sent now would lack them. */
  readonly isPreparing: boolean;
  /** Returns the attachments and removes them from the composer. */
  takeAttachments(): PendingAttachment[];
  /** Attaches the files of an unsent message again. */
  restoreAttachments(sent: readonly MessageAttachment[]): void;
  /** Drops all attachments, including files that are still being read. */
  clearAttachments(): void;
}

const MB = 1024 * 1024;
const ERROR_MS = 4_000;

export function createAttachments(page: Needs<'composer'>): PageModule<Attachments> {
  const { t, el } = page;
  let pending: PendingAttachment[] = [];
  let lastId = 0;
  /**
   * Increases when the attachments are cleared. Files that are still being read for the old message are then dropped.
   */
  let generation = 0;
  let batches = 0;
  let queue = Promise.resolve();
  let errorTimer: ReturnType<typeof setTimeout> | undefined;

  /** Files are read one after another, so that they keep their order and the limits hold. */
  function queueAttachmentFiles(files: readonly File[]): void {
    if (files.length === 0) return;
    const started = generation;
    batches++;
    page.composer.updateSendState();
    queue = queue.then(async () => {
      for (const file of files) await addAttachmentFile(file, started);
      if (started !== generation) return;
      batches--;
      page.composer.updateSendState();
    });
  }

  async function addAttachmentFile(file: File, started: number): Promise<void> {
    if (started !== generation) return;
    if (pending.length >= ATTACHMENT_MAX_FILES) {
      showAttachError(t('attach.tooMany', { max: ATTACHMENT_MAX_FILES }));
      return;
    }
    if (file.size > ATTACHMENT_MAX_BYTES) {
      showAttachError(t('attach.tooLarge', { max: ATTACHMENT_MAX_BYTES / MB }));
      return;
    }
    const attachment = await prepare(file).catch(() => undefined); // reported below
    if (started !== generation) return;
    const problem = attachment ? problemWith(attachment) : t('attach.readFailed');
    if (problem) showAttachError(problem);
    else if (attachment) setPending([...pending, attachment]);
  }

  async function prepare(file: File): Promise<PendingAttachment> {
    const isImage = ATTACH_IMAGE_TYPES.includes(file.type);
    const prepared = await (isImage ? prepareImage(file) : prepareRegularFile(file));
    return toPending({ kind: isImage ? 'image' : 'file', fileName: file.name, ...prepared });
  }

  function toPending({ kind, mediaType, data, fileName }: MessageAttachment): PendingAttachment {
    return {
      id: `att_${++lastId}`,
      kind,
      mediaType,
      data,
      fileName: fileName || t(kind === 'image' ? 'composer.image' : 'attach.file'),
      sizeBytes: base64ByteLength(data),
      ...(kind === 'image' && { previewUrl: `data:${mediaType};base64,${data}` }),
    };
  }

  function problemWith(attachment: PendingAttachment): string | undefined {
    const { sizeBytes, fileName } = attachment;
    const totalBytes = pending.reduce((total, other) => total + other.sizeBytes, sizeBytes);
    if (sizeBytes > ATTACHMENT_MAX_BYTES) return t('attach.tooLarge', { max: ATTACHMENT_MAX_BYTES / MB });
    if (totalBytes > ATTACHMENT_MAX_TOTAL_BYTES) {
      return t('attach.totalTooLarge', { max: ATTACHMENT_MAX_TOTAL_BYTES / MB });
    }
    if (hasDuplicateAttachment(pending, attachment)) return t('attach.duplicate', { name: fileName });
    return undefined;
  }

  function setPending(next: PendingAttachment[]): void {
    pending = next;
    el.attachChips.replaceChildren(...pending.map(createChip));
    setHidden(el.attachChips, pending.length === 0);
    page.composer.updateSendState();
  }

  function createChip(attachment: PendingAttachment): HTMLElement {
    const { id, fileName, previewUrl } = attachment;
    const chip = createPart('span', 'attach-chip');
    chip.title = fileName;
    if (previewUrl === undefined) {
      chip.append(createFileAttachmentBody(t, attachment));
    } else {
      const image = createPart('img', 'attach-preview');
      image.src = previewUrl;
      image.alt = fileName;
      chip.append(image);
    }
    const remove = createButton('icon-button', '✕', () => {
      setPending(pending.filter((other) => other.id !== id));
      el.input.focus(); // the removed button had the focus
    });
    remove.title = `${t('attach.remove')}: ${fileName}`;
    remove.ariaLabel = remove.title;
    chip.append(remove);
    return chip;
  }

  function showAttachError(text: string): void {
    clearTimeout(errorTimer);
    el.attachError.textContent = text;
    setHidden(el.attachError, false);
    errorTimer = setTimeout(hideAttachError, ERROR_MS);
  }

  function hideAttachError(): void {
    clearTimeout(errorTimer);
    setHidden(el.attachError, true);
  }

  function onPaste(event: ClipboardEvent): void {
    const items = [...(event.clipboardData?.items ?? [])].filter(({ kind }) => kind === 'file');
    const files = items.map((item) => item.getAsFile()).filter((file) => file !== null);
    if (files.length > 0) event.preventDefault();
    queueAttachmentFiles(files);
  }

  function onDrag(event: DragEvent): void {
    if (!carriesFiles(event)) return;
    const { type, relatedTarget, dataTransfer } = event;
    const hasLeft = !(relatedTarget instanceof Node && el.composerFrame.contains(relatedTarget));
    el.composerFrame.classList.toggle(
      'is-drop-target',
      type === 'dragover' || (type === 'dragleave' && !hasLeft),
    );
    if (type === 'dragleave') return;
    event.preventDefault();
    if (type !== 'drop') return;
    el.input.focus();
    queueAttachmentFiles([...(dataTransfer?.files ?? [])]);
  }

  return {
    verbs: {
      get hasAttachments() {
        return pending.length > 0;
      },
      get isPreparing() {
        return batches > 0;
      },
      takeAttachments() {
        const taken = pending;
        setPending([]);
        return taken;
      },
      restoreAttachments: (sent) => setPending(mergeRestoredAttachments(sent.map(toPending), pending)),
      clearAttachments() {
        generation++;
        batches = 0;
        queue = Promise.resolve();
        setPending([]);
        hideAttachError();
      },
    },
    start() {
      el.attachBtn.addEventListener('click', () => {
        el.input.focus(); // gets the focus back when the file dialog closes
        el.attachInput.click();
      });
      el.attachInput.addEventListener('change', () => {
        queueAttachmentFiles([...(el.attachInput.files ?? [])]);
        el.attachInput.value = ''; // otherwise choosing the same file again would fire no `change` event
      });
      el.input.addEventListener('paste', onPaste);
      for (const type of ['dragover', 'dragleave', 'drop'] as const) {
        el.composerFrame.addEventListener(type, onDrag);
      }
    },
  };
}
