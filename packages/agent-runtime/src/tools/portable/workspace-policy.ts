import { getRunnerPlatform } from '@zolt/runner-core/platform/index';

export interface ResolvedWorkspacePath {
  /** Normalised, inside the workspace root. */
  absolute: string;
  /** Relative to the root, with forward slashes on every system. Empty for the root itself. */
  relative: string;
}

export interface PathRefusal {
  ok: false;
  /** Written for the model. */
  reason: string;
}

export type WorkspacePathCheck = { ok: true; path: ResolvedWorkspacePath } | PathRefusal;

export type ToolPathCheck =
  /** `real` is the path after following all links, also relative to the root. */
  | { ok: true; path: ResolvedWorkspacePath; real: string }
  /** `refused` tells whether the path itself is blocked, or the file that it links to. */
  | (PathRefusal & { refused: 'path' | 'real_path' });

/**
 * The agent's file tools may not use these folders: dependencies, build output, version control, and `.zolt`, which
 * contains the project key and the agent's skills.
 */
export const deniedDirectoryNames: ReadonlySet<string> = new Set([
  '.zolt',
  '.git',
  '.next',
  '.turbo',
  '.vscode-test',
  'build',
  'coverage',
  'dist',
  'node_modules',
  'out',
  'release',
]);

export const deniedFileNames: ReadonlySet<string> = new Set([
  '.env',
  'id_dsa',
  'id_ecdsa',
  'id_ed25519',
  'id_rsa',
]);

/** Keys, certificates and binary files. */
export const deniedExtensions: ReadonlySet<string> = new Set([
  '.7z',
  '.avif',
  '.cer',
  '.crt',
  '.der',
  '.gif',
  '.gz',
  '.ico',
  '.jpeg',
  '.jpg',
  '.key',
  '.mov',
  '.mp4',
  '.p12',
  '.pdf',
  '.pem',
  '.pfx',
  '.png',
  '.tar',
  '.ttf',
  '.wasm',
  '.webp',
  '.woff',
  '.woff2',
  '.zip',
]);

/** Contains the work of earlier missions and other hidden files that are synced to the student's other computers. */
export const HISTORY_DIR = '.history';
/** File that names the starter from which the project was created. */
export const STARTER_MARKER = '.zolt-template';
/**
 * Hidden files of the course in the project's root. The agent's file tools may not use them, and sandboxed commands may
 * not change them, because the student would not notice if they were deleted.
 */
export const COURSE_ENTRIES: readonly string[] = [HISTORY_DIR, STARTER_MARKER];

/** Files and folders of a git repository that can make git start programs. */
export const GIT_SETTINGS: readonly string[] = [
  'config',
  'config.worktree',
  'hooks',
  'commondir',
  'remotes',
  'branches',
];

const IMAGE_MEDIA_TYPES: ReadonlyMap<string, string> = new Map([
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
]);

export const imageExtensions: ReadonlySet<string> = new Set(IMAGE_MEDIA_TYPES.keys());

const TEXT_PROBE_BYTES = 4096;
const LINK_LEADS_OUT = 'path resolves outside the workspace through a symbolic link.';

export function toWorkspaceRelativePath(path: string): string {
  return segmentsOf(path).join('/');
}

/** Whether the path is closed to the agent's file tools. */
export function isDeniedRelativePath(relative: string): boolean {
  const [top = ''] = segmentsOf(relative);
  return (
    isExplorerHiddenPath(relative) ||
    deniedExtensions.has(posixExtname(relative).toLowerCase()) ||
    COURSE_ENTRIES.includes(top.toLowerCase())
  );
}

/**
 * Whether to leave the path out of the agent's lists, searches and diffs. Pictures are listed, because the agent may
 * view them, but not change them.
 */
export function isHiddenFromAgent(relative: string): boolean {
  return isReadableImageExtension(relative) ? isExplorerHiddenPath(relative) : isDeniedRelativePath(relative);
}

/** Whether the workspace file browser hides the path. Pictures and archives are shown. */
export function isExplorerHiddenPath(relative: string): boolean {
  return (
    segmentsOf(relative).some((segment) => deniedDirectoryNames.has(segment.toLowerCase())) ||
    isSecretFileName(posixBasename(relative))
  );
}

export function shouldSkipDirectory(relative: string): boolean {
  return deniedDirectoryNames.has(posixBasename(relative).toLowerCase());
}

export function isReadableImageExtension(path: string): boolean {
  return imageExtensions.has(posixExtname(path).toLowerCase());
}

export function mediaTypeForImage(path: string): string {
  return IMAGE_MEDIA_TYPES.get(posixExtname(path).toLowerCase()) ?? 'application/octet-stream';
}

export function isProbablyText(bytes: Uint8Array): boolean {
  return !bytes.subarray(0, TEXT_PROBE_BYTES).includes(0);
}

/** Checks a path from the model. It must not be denied or lead outside the workspace, not even through a link. */
export async function checkToolPath(root: string, input: unknown): Promise<ToolPathCheck> {
  const named = await resolveStoredPath(root, input);
  if (!named.ok) return { ...named, refused: 'path' };
  const real = await locateInside(root, named.path.absolute);
  if (!real.ok) return { ...real, refused: 'real_path' };
  if (isDeniedRelativePath(real.relative)) return { ...deniedByPolicy(real.relative), refused: 'real_path' };
  return { ...named, real: real.relative };
}

/** Like `checkToolPath`, but for writing. Also refuses files that could make git start a program. */
export async function checkWritePath(root: string, input: unknown): Promise<ToolPathCheck> {
  const target = await checkToolPath(root, input);
  if (!target.ok || !(await isGitSetting(root, segmentsOf(target.real)))) return target;
  const reason = `path '${target.path.relative}' is blocked: git takes a folder with a file HEAD for a repository, and its ${GIT_SETTINGS.join(', ')} can start programs. Choose another name.`;
  return { ...refusal(reason), refused: 'path' };
}

/** Like `resolveWithinWorkspace`, but spells the path as it is stored on disk (see `findStoredPath`). */
export async function resolveStoredPath(root: string, input: unknown): Promise<WorkspacePathCheck> {
  const named = resolveWithinWorkspace(root, input);
  if (!named.ok || isAscii(named.path.relative)) return named;
  return resolveWithinWorkspace(root, await findStoredPath(root, named.path.relative));
}

/**
 * Returns the path as it is spelled on disk: macOS may store Korean names in another Unicode form. Only for paths that
 * are already known to be inside the root.
 */
export async function findStoredPath(root: string, relative: string): Promise<string> {
  const { path } = getRunnerPlatform();
  let stored = '';
  for (const name of segmentsOf(relative)) {
    stored = path.join(stored, await findStoredName(path.join(root, stored), name));
  }
  return stored;
}

/** Checks only the text of the path. To find out whether links lead outside, use `assertRealPathInside`. */
export function resolveWithinWorkspace(
  root: string,
  input: unknown,
  { allowDenied = false }: { allowDenied?: boolean } = {},
): WorkspacePathCheck {
  const { path } = getRunnerPlatform();
  if (typeof input !== 'string' || input === '') return refusal('path must be a non-empty string');
  if (path.isAbsolute(input)) {
    return refusal(`path must be workspace-relative, got absolute path '${input}'`);
  }
  if (input.includes('\0')) return refusal('path contains a NUL byte');

  const base = path.resolve(root);
  const absolute = path.resolve(base, input);
  if (!isInside(base, absolute)) return refusal(`path '${input}' resolves outside the workspace`);
  const relative = toWorkspaceRelativePath(path.relative(base, absolute));
  // On Windows, `.env::$DATA` is a stream that opens `.env`, so paths with colons are refused.
  const namesStream = path.sep === '\\' && relative.includes(':');
  if (namesStream || (!allowDenied && isDeniedRelativePath(relative))) return deniedByPolicy(relative);
  return { ok: true, path: { absolute, relative } };
}

/** Refuses the path if a link in it leads outside the workspace. The file need not exist yet. */
export async function assertRealPathInside(
  root: string,
  absolute: string,
): Promise<{ ok: true } | PathRefusal> {
  const real = await locateInside(root, absolute);
  return real.ok ? { ok: true } : real;
}

/** Follows the links in a path whose last parts may not exist yet. Returns undefined for a broken link. */
export async function resolveDeepest(absolute: string): Promise<string | undefined> {
  const deepest = await findDeepest(absolute);
  return typeof deepest === 'object' ? deepest.path : undefined;
}

export function segmentsOf(path: string): string[] {
  return path.split(/[/\\]+/).filter((segment) => segment !== '');
}

export function posixBasename(path: string): string {
  return segmentsOf(path).at(-1) ?? '';
}

/** Returns the extension with its dot. Names such as `.gitignore` have none. */
export function posixExtname(path: string): string {
  const name = posixBasename(path);
  const dot = name.lastIndexOf('.');
  return dot > 0 ? name.slice(dot) : '';
}

export function isSecretFileName(fileName: string): boolean {
  const name = fileName.toLowerCase();
  return (
    deniedFileNames.has(name) ||
    name.startsWith('.env.') ||
    name.includes('credential') ||
    name.includes('secret')
  );
}

/** A folder with a `HEAD` file may be a git repository, and git would use the settings beside this file. */
async function isGitSetting(root: string, names: readonly string[]): Promise<boolean> {
  if (names.at(-1)?.toLowerCase() === 'head') return true;
  const { fs, path } = getRunnerPlatform();
  for (const [depth, name] of names.entries()) {
    if (!GIT_SETTINGS.includes(name.toLowerCase())) continue;
    const beside = await fs.readDir(path.join(root, ...names.slice(0, depth))).catch(() => []);
    if (beside.some((entry) => !entry.isDirectory && entry.name.toLowerCase() === 'head')) return true;
  }
  return false;
}

async function findStoredName(folder: string, name: string): Promise<string> {
  if (isAscii(name)) return name;
  const entries = await getRunnerPlatform()
    .fs.readDir(folder)
    .catch(() => []); // the folder may not exist yet
  const names = entries.map((entry) => entry.name);
  return names.includes(name)
    ? name
    : (names.find((candidate) => candidate.normalize() === name.normalize()) ?? name);
}

const isAscii = (text: string) => !/[^\0-\x7f]/.test(text);

function refusal(reason: string): PathRefusal {
  return { ok: false, reason };
}

function deniedByPolicy(relative: string): PathRefusal {
  return refusal(`path '${relative}' is blocked by the workspace policy (denied file or directory).`);
}

function isInside(root: string, absolute: string): boolean {
  const { sep } = getRunnerPlatform().path;
  return absolute === root || absolute.startsWith(root.endsWith(sep) ? root : root + sep);
}

/** Follows all links and returns the path relative to the real root. Refuses a path that leads outside. */
async function locateInside(
  root: string,
  absolute: string,
): Promise<{ ok: true; relative: string } | PathRefusal> {
  const { fs, path } = getRunnerPlatform();
  let realRoot: string;
  try {
    realRoot = await fs.realpath(root);
  } catch {
    return refusal('workspace root could not be resolved');
  }
  const deepest = await findDeepest(absolute);
  if (deepest === 'nothing') return refusal(`path '${absolute}' could not be resolved`);
  if (deepest === 'dead_link' || !isInside(realRoot, deepest.path)) return refusal(LINK_LEADS_OUT);
  return { ok: true, relative: toWorkspaceRelativePath(path.relative(realRoot, deepest.path)) };
}

/**
 * Follows the links in the part of the path that exists, and appends the rest. Reports a broken link, because writing
 * to it would create a file at its target.
 */
async function findDeepest(absolute: string): Promise<{ path: string } | 'dead_link' | 'nothing'> {
  const { fs, path } = getRunnerPlatform();
  const missing: string[] = [];
  let current = absolute;
  while (true) {
    try {
      return { path: path.join(await fs.realpath(current), ...missing) };
    } catch {
      if (await fs.isLink(current)) return 'dead_link';
    }
    const parent = path.dirname(current);
    if (parent === current) return 'nothing';
    missing.unshift(path.relative(parent, current));
    current = parent;
  }
}
