import { getRunnerPlatform } from '@zolt/runner-core/platform/index';
import {
  assertRealPathInside,
  resolveWithinWorkspace,
  segmentsOf,
  type WorkspacePathCheck,
} from '../portable/workspace-policy';

const MAX_SLUG_CHARS = 40;
const MAX_NAME_BYTES = 255;

/** Makes a file name from the Latin letters, digits and Korean syllables of a text. May return an empty string. */
export function slugify(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^a-z0-9가-힣]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_SLUG_CHARS)
    .replace(/-$/, '');
}

/** Appends the file name if the path is only a folder. */
export const withDefaultName = (path: string, name: string) => (path.endsWith('/') ? path + name : path);

/**
 * Checks that a new picture or video can be saved at this path, before it is paid for. The path must be inside the
 * project, but may be in a folder that the agent cannot read, such as `dist`.
 */
export async function locateNewFile(root: string, path: string): Promise<WorkspacePathCheck> {
  const named = resolveWithinWorkspace(root, path, { allowDenied: true });
  if (!named.ok) return named;
  const names = segmentsOf(named.path.relative);
  const wrongName = names.find((name) => !isFileName(name));
  if (wrongName !== undefined) return { ok: false, reason: `'${wrongName}' cannot be the name of a file` };
  const real = await assertRealPathInside(root, named.path.absolute);
  if (!real.ok) return real;
  const fileInTheWay = await findFile(root, names.slice(0, -1));
  return fileInTheWay ? { ok: false, reason: `'${fileInTheWay}' is a file, not a folder` } : named;
}

function isFileName(name: string): boolean {
  const isOnWindows = getRunnerPlatform().path.sep === '\\';
  return Buffer.byteLength(name) <= MAX_NAME_BYTES && !(isOnWindows && /[<>"|?*]/.test(name));
}

/** Returns the first part of the path that is a file, where a folder is needed. */
async function findFile(root: string, names: readonly string[]): Promise<string | undefined> {
  const { fs, path } = getRunnerPlatform();
  for (let depth = 1; depth <= names.length; depth++) {
    const part = names.slice(0, depth).join('/');
    const status = await fs.stat(path.join(root, part)).catch(() => undefined); // the folder may not exist yet
    if (status?.isFile) return part;
  }
  return undefined;
}
