import { lstat, readdir, realpath, stat } from 'node:fs/promises';
import { relative, sep } from 'node:path';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { failureError } from '@zolt/agent-protocol/failures';
import { isRecord } from '@zolt/agent-protocol/records';
import { cutText } from '@zolt/agent-protocol/whole-characters';
import { base64ToBytes } from '@zolt/runner-core/tools/base64';
import { failureOrLog } from '../failure-log';
import type {
  ImportFileItem,
  ImportFilesResult,
  WorkspaceDirEntry,
  WorkspaceDirListing,
  WorkspaceFileView,
} from '../protocol/projects';
import {
  assertRealPathInside,
  isExplorerHiddenPath,
  isProbablyText,
  isReadableImageExtension,
  mediaTypeForImage,
  resolveWithinWorkspace,
} from '../tools/portable/workspace-policy';
import { decodeText, projectFiles } from './project-files';

const MEBIBYTE = 1024 * 1024;
export const MAX_DIR_ENTRIES = 1_000;
export const MAX_FILE_BYTES = 256 * 1024;
export const MAX_FILE_CHARS = 200_000;
export const MAX_IMAGE_BYTES = 12 * MEBIBYTE;
export const MAX_IMPORT_FILES = 50;
export const MAX_IMPORT_FILE_BYTES = 30 * MEBIBYTE;
export const MAX_IMPORT_TOTAL_BYTES = 150 * MEBIBYTE;

const MAX_NAME_CANDIDATES = 999;
const NO_WORKSPACE = '활성 워크스페이스가 없습니다.';
const HIDDEN_FILE = '이 파일은 탐색기에서 열 수 없습니다.';
const LEADS_OUT = '경로가 워크스페이스 밖을 가리킵니다 (심볼릭 링크).';
const NOT_SAVED = '저장에 실패했어요.';

/** Lists one folder of the project, without the files that are hidden from the student. */
export async function listWorkspaceDir(root: string, path: string): Promise<WorkspaceDirListing> {
  if (!root) return { path: '', entries: [], truncated: false };
  const folder = locateFolder(root, path);
  await assertVisible(root, folder.absolute);
  const found = await readdir(folder.absolute, { withFileTypes: true }).catch((error) => {
    throw new Error(`Cannot list '${folder.relative || '.'}': ${errorMessageOf(error)}`, { cause: error });
  });
  const entries = found.flatMap((entry): WorkspaceDirEntry[] => {
    const type = entry.isDirectory() ? 'dir' : entry.isFile() ? 'file' : undefined;
    const entryPath = folder.relative ? `${folder.relative}/${entry.name}` : entry.name;
    return type && !isExplorerHiddenPath(entryPath) ? [{ name: entry.name, path: entryPath, type }] : [];
  });
  entries.sort((a, b) => a.type.localeCompare(b.type) || a.name.localeCompare(b.name));
  return {
    path: folder.relative,
    entries: entries.slice(0, MAX_DIR_ENTRIES),
    truncated: entries.length > MAX_DIR_ENTRIES,
  };
}

export async function readWorkspaceFile(root: string, path: string): Promise<WorkspaceFileView> {
  if (!root) throw failureError(NO_WORKSPACE, 'noProject');
  if (isExplorerHiddenPath(path)) throw failureError(HIDDEN_FILE, 'filePlaceRefused');
  const file = resolveWithinWorkspace(root, path, { allowDenied: true });
  if (!file.ok) throw failureError(file.reason, 'filePlaceRefused');
  const { absolute, relative: relPath } = file.path;
  await assertVisible(root, absolute);

  const status = await stat(absolute);
  if (!status.isFile()) throw failureError(`'${path}' is not a regular file.`, 'fileUnreadable');
  const view = { path: relPath, content: '', truncated: false, tooLarge: false, binary: false };
  const isImage = isReadableImageExtension(relPath);
  const maxBytes = isImage ? MAX_IMAGE_BYTES : MAX_FILE_BYTES;
  if (status.size > maxBytes) return { ...view, tooLarge: true };
  const bytes = await projectFiles(root, isExplorerHiddenPath).read(absolute, maxBytes);
  if (isImage) {
    const mediaType = mediaTypeForImage(relPath);
    const dataUrl = `data:${mediaType};base64,${Buffer.from(bytes).toString('base64')}`;
    return { ...view, image: { mediaType, dataUrl } };
  }
  if (!isProbablyText(bytes)) return { ...view, binary: true };
  const text = decodeText(bytes);
  return { ...view, content: cutText(text, MAX_FILE_CHARS), truncated: text.length > MAX_FILE_CHARS };
}

/** Saves files that the student dropped onto the window. Lists refused files in `errors` and continues. */
export async function importWorkspaceFiles(root: string, items: unknown): Promise<ImportFilesResult> {
  const result: ImportFilesResult = { imported: [], errors: [] };
  if (!root)
    return { ...result, errors: [{ name: '', reason: NO_WORKSPACE, failure: { code: 'noProject' } }] };
  let savedBytes = 0;
  for (const item of Array.isArray(items) ? items.slice(0, MAX_IMPORT_FILES) : []) {
    const given: Partial<Record<keyof ImportFileItem, unknown>> = isRecord(item) ? item : {};
    const rawName = typeof given.name === 'string' ? given.name : '';
    const name = sanitizeImportName(rawName);
    try {
      if (!name) throw failureError('파일 이름이 올바르지 않아요.', 'fileNameRefused');
      const bytes = decodeImport(given.dataBase64);
      if (savedBytes + bytes.length > MAX_IMPORT_TOTAL_BYTES) {
        throw failureError('한 번에 올릴 수 있는 용량을 초과했어요.', {
          code: 'tooMuchAtOnce',
          max: MAX_IMPORT_TOTAL_BYTES / MEBIBYTE,
        });
      }
      const wantedPath = isReadableImageExtension(name) ? `images/${name}` : name;
      const path = await saveUnderFreeName(root, wantedPath, bytes, isExplorerHiddenPath);
      savedBytes += bytes.length;
      result.imported.push({ name, path });
    } catch (error) {
      result.errors.push({
        name: name || rawName || '(이름 없음)',
        reason: errorMessageOf(error) || NOT_SAVED,
        failure: failureOrLog(`adding '${name}'`, error),
      });
    }
  }
  return result;
}

/** Returns the real path relative to the root. Throws if links lead out of the root. */
export async function assertRealInside(root: string, absolute: string): Promise<string> {
  const [realRoot, target] = await Promise.all([realpath(root), realpath(absolute)]).catch(() => {
    throw failureError('경로를 확인할 수 없습니다.', 'fileGone');
  });
  if (target !== realRoot && !target.startsWith(realRoot + sep)) {
    throw failureError(LEADS_OUT, 'filePlaceRefused');
  }
  return relative(realRoot, target);
}

/** Returns the path if it is free, or else the first free variant, such as "cat-2.png" for "cat.png". */
export async function uniquifyRel(root: string, path: string): Promise<string> {
  const extension = /\.[^./]*$/.exec(path)?.[0] ?? ''; // for ".env", this is the whole name
  const stem = path.slice(0, path.length - extension.length);
  for (let count = 1; count <= MAX_NAME_CANDIDATES; count += 1) {
    const candidate = count === 1 ? path : `${stem}-${count}${extension}`;
    const resolved = resolveWithinWorkspace(root, candidate, { allowDenied: true });
    if (!resolved.ok || !(await exists(resolved.path.absolute))) return candidate;
  }
  throw failureError(NOT_SAVED, 'fileNameRefused');
}

export function sanitizeImportName(raw: string): string {
  const name = raw.slice(Math.max(raw.lastIndexOf('/'), raw.lastIndexOf('\\')) + 1);
  return name
    .normalize() // macOS may decompose Korean names, which would then differ from the same names typed on a keyboard
    .replace(/[\p{Cc}<>:"\\|?*]/gu, '')
    .replace(/^\.+/, '')
    .trim();
}

/**
 * Creates a file under the first free name, and returns the path. If that name gets taken meanwhile, tries the next
 * one.
 */
export async function saveUnderFreeName(
  root: string,
  path: string,
  bytes: Uint8Array,
  isDenied: (relative: string) => boolean = () => false,
): Promise<string> {
  while (true) {
    const free = await uniquifyRel(root, path);
    if (isDenied(free)) throw failureError('이 위치에는 넣을 수 없어요.', 'fileNameRefused');
    const resolved = resolveWithinWorkspace(root, free, { allowDenied: true });
    if (!resolved.ok) throw failureError('저장 경로가 올바르지 않아요.', 'fileNameRefused');
    const { absolute } = resolved.path;
    if (!(await assertRealPathInside(root, absolute)).ok) throw failureError(LEADS_OUT, 'filePlaceRefused');
    if (await projectFiles(root, isDenied).create(absolute, bytes)) return free;
  }
}

function locateFolder(root: string, path: string): { absolute: string; relative: string } {
  if (path === '' || path === '.') return { absolute: root, relative: '' };
  const folder = resolveWithinWorkspace(root, path);
  if (!folder.ok) throw failureError(folder.reason, 'filePlaceRefused');
  return folder.path;
}

/** Throws if the file is hidden from the student, even behind a link or a path such as ".env/.". */
async function assertVisible(root: string, absolute: string): Promise<void> {
  const realPath = await assertRealInside(root, absolute);
  const isHidden = [realPath, relative(root, absolute)].some(isExplorerHiddenPath);
  if (isHidden) throw failureError(HIDDEN_FILE, 'filePlaceRefused');
}

function decodeImport(dataBase64: unknown): Uint8Array {
  let bytes: Uint8Array;
  try {
    bytes = base64ToBytes(typeof dataBase64 === 'string' ? dataBase64 : '');
  } catch {
    throw failureError('파일을 읽지 못했어요.', 'fileUnreadable');
  }
  if (bytes.length === 0) throw failureError('빈 파일이에요.', 'fileEmpty');
  if (bytes.length > MAX_IMPORT_FILE_BYTES)
    throw failureError('파일이 너무 커요(30MB 초과).', {
      code: 'fileTooLarge',
      max: MAX_IMPORT_FILE_BYTES / MEBIBYTE,
    });
  return bytes;
}

function exists(path: string): Promise<boolean> {
  return lstat(path).then(
    () => true,
    () => false,
  );
}
