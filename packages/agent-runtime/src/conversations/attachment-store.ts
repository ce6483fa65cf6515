import { lstat, mkdir, realpath } from 'node:fs/promises';
import { dirname } from 'node:path';
import type { MessageAttachment } from '@zolt/agent-protocol/conversation';
import { isSupportedImageMediaType } from '@zolt/agent-protocol/conversation';
import { failureError } from '@zolt/agent-protocol/failures';
import { isRecord } from '@zolt/agent-protocol/records';
import {
  ATTACHMENT_MAX_BYTES,
  ATTACHMENT_MAX_FILES,
  ATTACHMENT_MAX_TOTAL_BYTES,
} from '@zolt/agent-protocol/request-guards';
import { projectFiles } from '../project/project-files';
import { posixExtname, resolveWithinWorkspace } from '../tools/portable/workspace-policy';
import { markSentPicture } from './sent-picture-marks';

export interface SavedAttachment {
  /** Relative to the project, with "/" between the segments. */
  relativePath: string;
  absolutePath: string;
  /** Whether the project already had this file, with the same name and content. */
  reused: boolean;
}

/** A folder in the project that is neither a symbolic link nor reached through one. */
interface SafeDirectory {
  relative: string;
  absolute: string;
  real: string;
}

/** Returns the file name for an attachment. `position` counts the attachments of the same kind from 1. */
type NameAttachment = (attachment: MessageAttachment, position: number) => string;

export const MAX_FILE_NAME_CHARS = 255;
export const IMAGE_ATTACH_DIR = 'images';
export const FILE_ATTACH_DIR = 'attachments';
/** Matches a media type without parameters, such as "image/png". */
export const MIME_TYPE_RE = /^[\w!#$&^.+-]+\/[\w!#$&^.+*-]+$/;

const MAX_BASE64_CHARS = Math.ceil(ATTACHMENT_MAX_BYTES / 3) * 4;
const MAX_NAME_CANDIDATES = 999;
const MAX_STEM_CHARS = 40;
const IMAGE_EXTENSIONS: Readonly<Record<string, string>> = {
  'image/png': '.png',
  'image/jpeg': '.jpg',
  'image/webp': '.webp',
  'image/gif': '.gif',
};
const ACCEPTED_EXTENSION = /^\.[a-z0-9][a-z0-9+_-]{0,15}$/;
/** Names that Windows reserves for devices. */
const DEVICE_NAME = /^(con|prn|aux|nul|com[1-9]|lpt[1-9])$/;

/** Validates the attachments of a message from the page. Throws at the first invalid one. */
export function validateMessageAttachments(value: unknown): MessageAttachment[] {
  if (value === undefined) return [];
  if (!Array.isArray(value)) throw failureError('attachments must be an array.', 'attachmentsNotSaved');
  if (value.length > ATTACHMENT_MAX_FILES) {
    throw failureError(
      `Too many attachments (${value.length}); maximum is ${ATTACHMENT_MAX_FILES}.`,
      'attachmentsNotSaved',
    );
  }
  let totalBytes = 0;
  return value.map((candidate, index) => {
    const { attachment, bytes } = validateAttachment(candidate, index + 1);
    totalBytes += bytes;
    if (totalBytes > ATTACHMENT_MAX_TOTAL_BYTES) {
      throw failureError(
        `Attachments are too large in total; maximum is ${ATTACHMENT_MAX_TOTAL_BYTES} bytes.`,
        'attachmentsNotSaved',
      );
    }
    return attachment;
  });
}

/**
 * Returns the decoded size in bytes. A text that is too long is not decoded: the result is then just above the limit.
 * Throws if the text is not valid base64.
 */
export function decodedBase64Length(text: string, position: number, allowEmpty: boolean): number {
  if (text === '' && allowEmpty) return 0;
  if (text.length > MAX_BASE64_CHARS) return ATTACHMENT_MAX_BYTES + 1;
  if (!isCanonicalBase64(text))
    throw failureError(`Attachment ${position} has invalid base64 data.`, 'attachmentsNotSaved');
  return Buffer.byteLength(text, 'base64');
}

/** Whether decoding and encoding the text again gives the same text. */
export function isCanonicalBase64(text: string): boolean {
  return text !== '' && Buffer.from(text, 'base64').toString('base64') === text;
}

/**
 * Saves the images in the project. Skips those that cannot be saved, since the model gets the images in the message
 * anyway.
 */
export async function persistImageAttachments(
  workspaceRoot: string,
  attachments: readonly MessageAttachment[],
): Promise<SavedAttachment[]> {
  const images = attachments.filter(({ kind }) => kind === 'image');
  const saved = await persistAttachments(workspaceRoot, IMAGE_ATTACH_DIR, images, imageFileName);
  if (saved.length > 0) await Promise.all(images.map(({ data }) => markSentPicture(workspaceRoot, data)));
  return saved;
}

export function persistFileAttachments(
  workspaceRoot: string,
  attachments: readonly MessageAttachment[],
): Promise<SavedAttachment[]> {
  const files = attachments.filter(({ kind }) => kind === 'file');
  return persistAttachments(workspaceRoot, FILE_ATTACH_DIR, files, ({ fileName = '' }, position) =>
    safeGeneralFileName(fileName, position),
  );
}

/** Throws unless all files could be saved, since the message contains only their paths. */
export async function persistFileAttachmentsOrThrow(
  workspaceRoot: string,
  attachments: readonly MessageAttachment[],
): Promise<SavedAttachment[]> {
  const expected = attachments.filter(({ kind }) => kind === 'file').length;
  const saved = await persistFileAttachments(workspaceRoot, attachments);
  if (saved.length < expected) {
    throw failureError(
      `첨부 파일 ${expected}개 중 ${saved.length}개만 프로젝트에 안전하게 저장되어 메시지를 보내지 않았습니다.`,
      'attachmentsNotSaved',
    );
  }
  return saved;
}

/** Saves attachments in a top-level folder of the project. Skips those that cannot be saved safely. */
export async function persistAttachments(
  workspaceRoot: string,
  directoryName: string,
  attachments: readonly MessageAttachment[],
  nameAttachment: NameAttachment,
): Promise<SavedAttachment[]> {
  if (!workspaceRoot || attachments.length === 0) return [];
  const directory = await ensureSafeDirectory(workspaceRoot, directoryName);
  if (!directory) return [];
  const saved: SavedAttachment[] = [];
  for (const [index, attachment] of attachments.entries()) {
    const { kind, data } = attachment;
    if (!isCanonicalBase64(data) && !(kind === 'file' && data === '')) continue;
    const fileName = nameAttachment(attachment, index + 1);
    const file = await persistOne(workspaceRoot, directory, fileName, Buffer.from(data, 'base64'));
    if (file) saved.push(file);
  }
  return saved;
}

export function safeGeneralFileName(fileName: string, position: number): string {
  const given = posixExtname(fileName).toLowerCase();
  const extension = ACCEPTED_EXTENSION.test(given) ? given : '';
  return `${sanitizeStem(fileName.slice(0, fileName.length - extension.length), position)}${extension}`;
}

function validateAttachment(
  candidate: unknown,
  position: number,
): { attachment: MessageAttachment; bytes: number } {
  const refuse = (problem: string) =>
    failureError(`Attachment ${position} ${problem}.`, 'attachmentsNotSaved');
  if (!isRecord(candidate)) throw refuse('is invalid');
  const { kind, mediaType, data, fileName } = candidate;
  if (kind !== 'image' && kind !== 'file') throw refuse('has an unsupported kind');
  if (typeof mediaType !== 'string' || !MIME_TYPE_RE.test(mediaType)) {
    throw refuse('has an invalid media type');
  }
  if (typeof data !== 'string') throw refuse('has invalid file data');
  if (fileName !== undefined && !isFileName(fileName)) throw refuse('has an invalid file name');
  if (kind === 'file' && fileName === undefined) throw refuse('is missing a file name');
  if (kind === 'image' && !isSupportedImageMediaType(mediaType)) {
    throw refuse(`has an unsupported image type (${mediaType})`);
  }
  const bytes = decodedBase64Length(data, position, kind === 'file');
  if (bytes > ATTACHMENT_MAX_BYTES) {
    throw refuse(`is too large; maximum is ${ATTACHMENT_MAX_BYTES} bytes`);
  }
  return { attachment: { kind, mediaType, data, ...(fileName !== undefined && { fileName }) }, bytes };
}

function isFileName(value: unknown): value is string {
  return (
    typeof value === 'string' &&
    value.trim() !== '' &&
    value.length <= MAX_FILE_NAME_CHARS &&
    [...value].every((character) => character >= ' ' && !'/\\\x7f'.includes(character))
  );
}

function imageFileName({ fileName = '', mediaType }: MessageAttachment, position: number): string {
  const dot = fileName.lastIndexOf('.');
  const stem = sanitizeStem(dot === -1 ? fileName : fileName.slice(0, dot), position);
  return `${stem}${IMAGE_EXTENSIONS[mediaType]}`;
}

function sanitizeStem(text: string, position: number): string {
  const stem = text
    .normalize('NFC') // macOS splits each Korean syllable of a file name into its letters
    .toLowerCase()
    .replace(/[^a-z0-9가-힣]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_STEM_CHARS)
    .replace(/-$/, '');
  if (stem === '') return `attachment-${position}`;
  return DEVICE_NAME.test(stem) ? `attachment-${stem}` : stem;
}

async function ensureSafeDirectory(workspaceRoot: string, name: string): Promise<SafeDirectory | undefined> {
  const resolved = resolveWithinWorkspace(workspaceRoot, name, { allowDenied: true });
  if (!resolved.ok) return undefined;
  const { relative, absolute } = resolved.path;
  try {
    await mkdir(absolute, { mode: 0o700 }).catch(() => undefined); // fails if the path exists, which is checked next
    const real = await realpath(absolute);
    const directory = { relative, absolute, real };
    const isInProject = dirname(real) === (await realpath(workspaceRoot));
    return isInProject && (await isStillSafe(directory)) ? directory : undefined;
  } catch {
    return undefined; // a folder that cannot be checked is not safe
  }
}

async function isStillSafe({ absolute, real }: SafeDirectory): Promise<boolean> {
  try {
    return (await lstat(absolute)).isDirectory() && (await realpath(absolute)) === real;
  } catch {
    return false; // the folder was removed meanwhile
  }
}

/** Saves a file under the first name that is free or has the same content: photo.png, photo-2.png and so on. */
async function persistOne(
  workspaceRoot: string,
  directory: SafeDirectory,
  fileName: string,
  bytes: Buffer,
): Promise<SavedAttachment | undefined> {
  const extension = posixExtname(fileName);
  const stem = fileName.slice(0, fileName.length - extension.length);
  for (let number = 1; number <= MAX_NAME_CANDIDATES; number += 1) {
    if (!(await isStillSafe(directory))) return undefined;
    const candidate = number === 1 ? fileName : `${stem}-${number}${extension}`;
    const resolved = resolveWithinWorkspace(workspaceRoot, `${directory.relative}/${candidate}`, {
      allowDenied: true,
    });
    if (!resolved.ok) return undefined;
    const { relative: relativePath, absolute: absolutePath } = resolved.path;
    const status = await checkPath(workspaceRoot, absolutePath, bytes);
    if (status === 'same file') return { relativePath, absolutePath, reused: true };
    if (status === 'taken') continue;
    const isCreated = await files(workspaceRoot)
      .create(absolutePath, bytes, 0o600)
      .catch(() => undefined); // such as when the disk is full
    if (isCreated) return { relativePath, absolutePath, reused: false };
    if (isCreated === undefined) return undefined;
  }
  return undefined;
}

async function checkPath(
  workspaceRoot: string,
  path: string,
  bytes: Buffer,
): Promise<'free' | 'taken' | 'same file'> {
  try {
    const entry = await lstat(path);
    if (!entry.isFile() || entry.size !== bytes.length) return 'taken';
    return bytes.equals(await files(workspaceRoot).read(path, bytes.length)) ? 'same file' : 'taken';
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === 'ENOENT' ? 'free' : 'taken';
  }
}

/** Denies no path: the student may attach files that the agent must not read by itself. */
const files = (workspaceRoot: string) => projectFiles(workspaceRoot, () => false);
