import { getRunnerPlatform } from '@zolt/runner-core/platform/index';

export interface ResolvedWorkspacePath {
  /** Normalised, inside the workspace root. */
  absolute: string;
  /** Relative to the root, with "/" between the segments; empty for the root itself. */
  relative: string;
}

export interface PathRefusal {
  ok: false;
  /** Written for the model. */
  reason: string;
}

export type WorkspacePathCheck = { ok: true; path: ResolvedWorkspacePath } | PathRefusal;

export type ToolPathCheck =
  /** `real` is relative to the root, too: the place to which links lead. */
  | { ok: true; path: ResolvedWorkspacePath; real: string }
  /** Refused for the path as it is written, or for the place to which its links lead. */
  | (PathRefusal & { refused: 'path' | 'real_path' });

/**
 * Folders that the agent neither reads nor writes: dependencies, build output, version control, and ".zolt",
 * which holds the project key and the skills that the agent follows.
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

/** Keys and certificates, and formats that are no text. */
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

/** Earlier missions' work, and what the student's other computers must know of the project. */
export const HISTORY_DIR = '.history';
/** Names the pack to which a project folder belongs. */
export const STARTER_MARKER = '.zolt-template';
/** What the course keeps at a project's top. The student can't see it, so nobody would miss what the agent deletes. */
export const COURSE_ENTRIES: readonly string[] = [HISTORY_DIR, STARTER_MARKER];

/** What git obeys in a repository, and it takes each folder with a file HEAD for one. */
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

/** Whether the agent's file tools must leave the path alone. */
export function isDeniedRelativePath(relative: string): boolean {
  const [top = ''] = segmentsOf(relative);
  return (
    isExplorerHiddenPath(relative) ||
    deniedExtensions.has(posixExtname(relative).toLowerCase()) ||
    COURSE_ENTRIES.includes(top.toLowerCase())
  );
}

/** Whether the agent is not even told of the path. Pictures it may look at, though it writes none. */
export function isHiddenFromAgent(relative: string): boolean {
  return isReadableImageExtension(relative) ? isExplorerHiddenPath(relative) : isDeniedRelativePath(relative);
}

/** Whether the workspace file browser leaves the path out. Pictures and archives it does show. */
export function isExplorerHiddenPath(relative: string): boolean {
  return (
    segmentsOf(relative).some((segment) => deniedDirectoryNames.has(segment.toLowerCase())) ||
    isSecretFileName(posixBasename(relative))
  );
}

/** Whether a walk through the workspace stays out of the folder. */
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

/** Everything a file tool asks of a path that the model gave: its form, the policy, and where its links lead. */
export async function checkToolPath(root: string, input: unknown): Promise<ToolPathCheck> {
  const named = await resolveStoredPath(root, input);
  if (!named.ok) return { ...named, refused: 'path' };
  const real = await locateInside(root, named.path.absolute);
  if (!real.ok) return { ...real, refused: 'real_path' };
  if (isDeniedRelativePath(real.relative)) return { ...deniedByPolicy(real.relative), refused: 'real_path' };
  return { ...named, real: real.relative };
}

/** The same for a tool that writes: no file of its making may start a program when the student uses git. */
export async function checkWritePath(root: string, input: unknown): Promise<ToolPathCheck> {
  const target = await checkToolPath(root, input);
  if (!target.ok || !(await isObeyedByGit(root, segmentsOf(target.real)))) return target;
  const reason = `path '${target.path.relative}' is blocked: git takes a folder with a file HEAD for a repository, and its ${GIT_SETTINGS.join(', ')} can start programs. Choose another name.`;
  return { ...refusal(reason), refused: 'path' };
}

/** As `resolveWithinWorkspace`, but with the names as the disk has them. */
export async function resolveStoredPath(root: string, input: unknown): Promise<WorkspacePathCheck> {
  const named = resolveWithinWorkspace(root, input);
  if (!named.ok || isAscii(named.path.relative)) return named;
  return resolveWithinWorkspace(root, await findStoredPath(root, named.path.relative));
}

/**
 * A path that is known to lie in the folder, with the names as the disk has them: a Mac writes Korean ones in another
 * Unicode form than everybody else.
 */
export async function findStoredPath(root: string, relative: string): Promise<string> {
  const { path } = getRunnerPlatform();
  let stored = '';
  for (const name of segmentsOf(relative)) {
    stored = path.join(stored, await findStoredName(path.join(root, stored), name));
  }
  return stored;
}

/** Looks at the names only: `assertRealPathInside` tells where links lead. */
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
  // On Windows ".env::$DATA" opens ".env"; no file name there holds a colon.
  const namesStream = path.sep === '\\' && relative.includes(':');
  if (namesStream || (!allowDenied && isDeniedRelativePath(relative))) return deniedByPolicy(relative);
  return { ok: true, path: { absolute, relative } };
}

/** Accepts a path that does not exist yet when its deepest existing folder lies inside the workspace. */
export async function assertRealPathInside(
  root: string,
  absolute: string,
): Promise<{ ok: true } | PathRefusal> {
  const real = await locateInside(root, absolute);
  return real.ok ? { ok: true } : real;
}

/** The real path of the deepest part that exists, followed by the rest; nothing when a link leads nowhere. */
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

/** With its dot. A name that only begins with a dot has no extension. */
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

async function isObeyedByGit(root: string, names: readonly string[]): Promise<boolean> {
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
    .catch(() => []); // a folder that is still to be made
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

/** Where the path really lies, relative to the real root. */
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
 * A link without a target must not pass for a missing name: writing to it would create the file wherever it
 * points.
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
