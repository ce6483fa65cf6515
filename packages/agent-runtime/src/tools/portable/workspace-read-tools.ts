import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { type FileStatus, getRunnerPlatform } from '@zolt/runner-core/platform/index';
import { decodeText, projectFiles, readProjectFile } from '../../project/project-files';
import { errorResult, textResult } from '../results';
import { compileGlob } from './patterns';
import {
  checkToolPath,
  findStoredPath,
  isExplorerHiddenPath,
  isProbablyText,
  isReadableImageExtension,
} from './workspace-policy';
import { walkWorkspace } from './workspace-walk';

export { escapeRegex, minimatchLite } from './patterns';
export { extensionsForTypeAlias, isLikelyTextFile } from './text-files';
export {
  executeWorkspaceSearch,
  MAX_CONTEXT_LINES,
  MAX_SEARCH_FILE_BYTES,
  MAX_SEARCH_FILES,
  MAX_SEARCH_MATCHES,
} from './workspace-search';

interface ListFilesInput {
  maxResults?: number;
}

interface GlobInput {
  pattern: string;
  path?: string;
}

export interface ReadFileInput {
  path: string;
  startLine?: number;
  endLine?: number;
}

export const MAX_LIST_ENTRIES = 1000;
export const MAX_LIST_DEPTH = 6;
export const MAX_GLOB_SCAN_ENTRIES = 20_000;
export const MAX_GLOB_DEPTH = 12;
export const MAX_GLOB_RESULTS = 1000;
export const MAX_FILE_READ_BYTES = 256 * 1024;
export const MAX_FILE_READ_CHARS = 60_000;
/** Model services accept at most 5 MB per picture. Base64 makes the data a third longer. */
const MAX_PICTURE_BYTES = 3.75 * 1024 * 1024;
/**
 * First bytes of each picture format. The file extension may be wrong, and model services reject a whole conversation
 * because of one wrong format.
 */
const PICTURES: readonly [string, RegExp][] = [
  ['image/png', /^\x89PNG\r\n/],
  ['image/jpeg', /^\xff\xd8\xff/],
  ['image/gif', /^GIF8/],
  ['image/webp', /^RIFF.{4}WEBP/s],
];

export async function executeWorkspaceListFiles(input: unknown, root: string): Promise<ToolContentItem[]> {
  const { maxResults = 0 } = input as ListFilesInput;
  const cap = maxResults > 0 ? Math.min(maxResults, MAX_LIST_ENTRIES) : MAX_LIST_ENTRIES;
  const listed: string[] = [];
  let pictures = 0;
  let truncated = false;
  const isFull = () => {
    truncated ||= listed.length - pictures >= cap;
    return truncated;
  };

  const mayRead = (level: number) => level <= MAX_LIST_DEPTH && !isFull();
  for await (const { path, kind } of walkWorkspace(root, { sorted: true, mayRead })) {
    if (isFull()) break;
    if (kind === 'hidden') continue;
    listed.push(kind === 'folder' ? `${path}/` : path);
    if (isReadableImageExtension(path)) pictures++;
  }
  const shown = cutPicturesFirst(listed, cap);
  const note = truncated || shown.length < listed.length ? `\n[...truncated at ${cap} entries]` : '';
  return textResult(`${shown.length} entries under workspace root\n${shown.join('\n')}${note}`);
}

/**
 * Shortens a list of paths, dropping pictures first. A game may have thousands of pictures, which would push its code
 * out of the list.
 */
function cutPicturesFirst(paths: readonly string[], cap: number): string[] {
  let room = cap - paths.filter((path) => !isReadableImageExtension(path)).length;
  return paths.filter((path) => !isReadableImageExtension(path) || room-- > 0).slice(0, cap);
}

export async function executeWorkspaceGlob(input: unknown, root: string): Promise<ToolContentItem[]> {
  const { path: folder = '', ...rest } = input as GlobInput;
  const pattern = rest.pattern.trim();
  if (!pattern) return errorResult('pattern is required');
  const matches = compileGlob(pattern);

  let from = '';
  if (folder.trim()) {
    const base = await checkToolPath(root, folder);
    if (!base.ok) return errorResult(base.reason);
    from = base.path.relative;
  }
  const prefixLength = from === '' ? 0 : from.length + 1;

  const found: string[] = [];
  let examined = 0;
  let truncated = false;
  const mayRead = (level: number) => level <= MAX_GLOB_DEPTH;
  for await (const { path, kind } of walkWorkspace(root, { from, sorted: true, mayRead })) {
    if (examined === MAX_GLOB_SCAN_ENTRIES) {
      truncated = true;
      break;
    }
    examined++;
    if (kind === 'file' && matches(path.slice(prefixLength))) found.push(path);
  }
  truncated ||= found.length > MAX_GLOB_RESULTS;

  const newestFirst = await sortPathsByMtimeDesc(root, cutPicturesFirst(found, MAX_GLOB_RESULTS));
  const count = `${newestFirst.length} ${newestFirst.length === 1 ? 'file' : 'files'}`;
  const note = truncated ? '\n[...truncated; narrow the pattern to see more]' : '';
  return textResult(`${count} matching ${pattern}\n${newestFirst.join('\n')}${note}`);
}

export async function executeWorkspaceReadFile(input: unknown, root: string): Promise<ToolContentItem[]> {
  const { path, startLine = 1, endLine = Number.POSITIVE_INFINITY } = input as ReadFileInput;
  if (isReadableImageExtension(path)) return showPicture(root, path);
  const checked = await checkToolPath(root, path);
  if (!checked.ok) return errorResult(checked.reason);
  const { absolute, relative } = checked.path;
  const { fs } = getRunnerPlatform();

  let status: FileStatus;
  try {
    status = await fs.stat(absolute);
  } catch (error) {
    return errorResult(`Cannot read '${relative}': ${errorMessageOf(error)}`);
  }
  if (!status.isFile) return errorResult(`'${relative}' is not a regular file.`);
  if (status.size > MAX_FILE_READ_BYTES) {
    return errorResult(`'${relative}' is ${status.size} bytes; max ${MAX_FILE_READ_BYTES}.`);
  }
  let bytes: Uint8Array;
  try {
    bytes = await projectFiles(root).read(absolute, MAX_FILE_READ_BYTES);
  } catch (error) {
    return errorResult(`Failed to read '${relative}': ${errorMessageOf(error)}`);
  }
  if (!isProbablyText(bytes)) return errorResult(`'${relative}' is a binary file.`);

  const lines = decodeText(bytes).split(/\r?\n/);
  const first = Math.max(startLine, 1);
  const last = Math.min(endLine, lines.length);
  const body = lines
    .slice(first - 1, last)
    .map((line, index) => `${String(first + index).padStart(4)}: ${line}`)
    .join('\n');
  const range = `${relative} (lines ${first}-${last} of ${lines.length})`;
  if (body.length <= MAX_FILE_READ_CHARS) return textResult(`${range}\n${body}`);
  const cut = body.slice(0, MAX_FILE_READ_CHARS);
  return textResult(`${range} [truncated]\n${cut}\n[...truncated at ${MAX_FILE_READ_CHARS} chars]`);
}

async function showPicture(root: string, path: string): Promise<ToolContentItem[]> {
  const limits = { maxBytes: MAX_PICTURE_BYTES, isDenied: isExplorerHiddenPath };
  const file = await readProjectFile(root, await findStoredPath(root, path), limits);
  if (!file.ok) return errorResult(file.reason);
  const bytes = Buffer.from(file.bytes);
  const [mediaType] = PICTURES.find(([, beginning]) => beginning.test(bytes.toString('latin1', 0, 12))) ?? [];
  if (!mediaType) return errorResult(`'${path}' is no picture, whatever its name says.`);
  return [{ type: 'image', mediaType, data: bytes.toString('base64'), detail: 'high' }];
}

/** Sorts the newest files first. A file whose modification time cannot be read comes last. */
export async function sortPathsByMtimeDesc(root: string, paths: readonly string[]): Promise<string[]> {
  const { fs, path } = getRunnerPlatform();
  const timed = await Promise.all(
    paths.map(async (relative) => {
      const status = await fs.stat(path.join(root, relative)).catch(() => ({ mtimeMs: 0 }));
      return { relative, mtimeMs: status.mtimeMs };
    }),
  );
  return timed.sort((a, b) => b.mtimeMs - a.mtimeMs).map(({ relative }) => relative);
}
