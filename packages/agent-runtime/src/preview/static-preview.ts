import { stat } from 'node:fs/promises';
import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { extname, join, normalize, relative, resolve, sep } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { isMeantForLoopback } from '../office/http';
import { forOwnUser } from '../own-user';
import { decodeWhereEncoded } from '../percent-encoding';
import { projectFiles } from '../project/project-files';
import { createSerialChain } from '../serial-chain';
import { findStoredPath, isExplorerHiddenPath } from '../tools/portable/workspace-policy';
import { listenOn, portsOf } from './project-ports';

export interface StaticPreviewInfo {
  url: string;
  /** Whether the folder has an `index.html`. */
  hasIndex: boolean;
}

/**
 * Paths that begin with this lead to lessons, not to files of the project. Both have the same origin, so a lesson can
 * show the student's pictures.
 */
export const LESSONS_PREFIX = '/__zolt/lessons/';

export const CONTENT_TYPES: ReadonlyMap<string, string> = new Map(
  Object.entries({
    '.html': 'text/html; charset=utf-8',
    '.htm': 'text/html; charset=utf-8',
    '.css': 'text/css; charset=utf-8',
    '.js': 'text/javascript; charset=utf-8',
    '.mjs': 'text/javascript; charset=utf-8',
    '.json': 'application/json; charset=utf-8',
    '.map': 'application/json; charset=utf-8',
    '.svg': 'image/svg+xml',
    '.png': 'image/png',
    '.jpg': 'image/jpeg',
    '.jpeg': 'image/jpeg',
    '.gif': 'image/gif',
    '.webp': 'image/webp',
    '.avif': 'image/avif',
    '.ico': 'image/x-icon',
    '.woff': 'font/woff',
    '.woff2': 'font/woff2',
    '.ttf': 'font/ttf',
    '.otf': 'font/otf',
    '.wasm': 'application/wasm',
    '.txt': 'text/plain; charset=utf-8',
    '.md': 'text/plain; charset=utf-8',
    '.mp4': 'video/mp4',
    '.webm': 'video/webm',
    '.mp3': 'audio/mpeg',
  }),
);

const LESSON_POLICY =
  "default-src 'none'; script-src 'self' 'unsafe-inline'; style-src 'self' 'unsafe-inline'; " +
  "img-src 'self' data:; font-src 'self' data:; connect-src 'none'; base-uri 'none'; form-action 'none'";

interface StaticServer {
  server: Server;
  root: string;
  url: string;
}

/** There is only one server at a time: the preview of another folder replaces it. */
let current: StaticServer | undefined;
let lessonsRoot: string | undefined;
const changes = createSerialChain();

/** Serves a folder to this computer only. Returns null for an empty path. */
export async function ensureStaticPreview(root: string): Promise<StaticPreviewInfo | null> {
  if (root === '') return null;
  const folder = resolve(root);
  return changes.run(async () => {
    if (current?.root !== folder) {
      await closeCurrent();
      current = await serveFolder(folder);
    }
    return { url: current.url, hasIndex: await isFile(join(folder, 'index.html')) };
  });
}

export function isStaticPreview(url: string): boolean {
  return current !== undefined && new URL(url).port === new URL(current.url).port;
}

export function stopStaticPreview(): Promise<void> {
  return changes.run(closeCurrent);
}

export function setLessonsRoot(dir: string | null): void {
  lessonsRoot = dir ? resolve(dir) : undefined;
}

async function closeCurrent(): Promise<void> {
  const closing = current?.server;
  current = undefined;
  if (!closing) return;
  await new Promise((closed) => {
    closing.close(closed);
    closing.closeAllConnections(); // otherwise, `close` would wait for pages that are still open
  });
}

async function serveFolder(root: string): Promise<StaticServer> {
  const server = createServer(
    forOwnUser((request, response) => {
      answer(root, request, response).catch(() => response.destroy());
    }),
  );
  const port = await listenOn(portsOf(root).files, server);
  return { server, root, url: `http://127.0.0.1:${port}/` };
}

async function answer(root: string, request: IncomingMessage, response: ServerResponse): Promise<void> {
  const refuse = (status: number, text: string) => {
    response.writeHead(status, { 'Content-Type': 'text/plain; charset=utf-8' }).end(text);
  };
  if (!isMeantForLoopback(request) || isLoadedByOtherSite(request)) return refuse(403, 'Forbidden');
  if (request.method !== 'GET' && request.method !== 'HEAD') return refuse(405, 'Method Not Allowed');

  const target = request.url ?? '/';
  const isLesson = target.startsWith(LESSONS_PREFIX);
  const base = isLesson ? lessonsRoot : root;
  const [path = ''] = (isLesson ? target.slice(LESSONS_PREFIX.length - 1) : target).split(/[?#]/);
  const named = base && (await findWithin(base, decodeWhereEncoded(path)));
  if (!named) return refuse(403, 'Forbidden');
  const isFolder = !(await isFile(named));
  const file = isFolder ? join(named, 'index.html') : named;
  if (!(await isFile(file))) return isWellFormed(path) ? refuse(404, 'Not Found') : refuse(403, 'Forbidden');
  const folderPath = isFolder && withSlash(target);
  if (folderPath) return void response.writeHead(307, { Location: folderPath }).end();
  // When the student skips ahead in a video, the browser requests the rest of the file, with a range such as
  // "bytes=1000-".
  const from = Number(/^bytes=(\d+)-$/.exec(request.headers.range ?? '')?.[1] ?? Number.NaN);
  const content = await projectFiles(base, isExplorerHiddenPath)
    .stream(file, from || 0)
    .catch(() => undefined);
  if (!content) return refuse(403, 'Forbidden');

  const { size, bytes } = content;
  if (from > 0 && from >= size) {
    bytes.destroy();
    return void response.writeHead(416, { 'Content-Range': `bytes */${size}` }).end();
  }
  const isPartial = from < size;
  response.writeHead(isPartial ? 206 : 200, {
    'Content-Type': CONTENT_TYPES.get(extname(file).toLowerCase()) ?? 'application/octet-stream',
    'Cache-Control': 'no-store',
    ...(isPartial && { 'Content-Range': `bytes ${from}-${size - 1}/${size}` }),
    ...(isLesson && { 'Content-Security-Policy': LESSON_POLICY }),
  });
  if (request.method === 'HEAD') {
    bytes.destroy();
    response.end();
  } else await pipeline(bytes, response);
}

/**
 * Whether another website loads a file of the project, such as a picture. Opening the project's pages through a link is
 * allowed.
 */
function isLoadedByOtherSite({ headers }: IncomingMessage): boolean {
  return headers['sec-fetch-site'] === 'cross-site' && headers['sec-fetch-mode'] !== 'navigate';
}

/** Returns the path of the requested file or folder, or undefined if it lies outside `base`. */
async function findWithin(base: string, path: string): Promise<string | undefined> {
  const absolute = normalize(join(base, '.', path || '/'));
  if (absolute !== base && !absolute.startsWith(base + sep)) return undefined;
  const isThere = await stat(absolute).then(
    () => true,
    () => false,
  );
  return isThere ? absolute : join(base, await findStoredPath(base, relative(base, absolute)));
}

/**
 * Whether a path is correctly percent-encoded. Checked only for missing files, because a page may link to an existing
 * "50%.png" without encoding the name.
 */
function isWellFormed(path: string): boolean {
  try {
    decodeURIComponent(path);
    return true;
  } catch {
    return false;
  }
}

/**
 * Returns the redirect for a folder that was requested without a slash at the end, such as "./cats/" for "/cats".
 * Without the slash, relative links on the folder's page would not work.
 */
function withSlash(target: string): string | undefined {
  const [, name, query = ''] = /^[^?#]*?([^/?#]+)(\?[^#]*)?(?:#|$)/.exec(target) ?? [];
  return name && `./${name}/${query}`; // relative: for "//example.com", an absolute path would redirect to that host
}

async function isFile(path: string): Promise<boolean> {
  return stat(path).then(
    (entry) => entry.isFile(),
    () => false,
  );
}
