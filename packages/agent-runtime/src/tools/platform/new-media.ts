import { getRunnerPlatform } from '@zolt/runner-core/platform/index';
import {
  assertRealPathInside,
  resolveWithinWorkspace,
  segmentsOf,
  type WorkspacePathCheck,
} from '../portable/workspace-policy';

const MAX_SLUG_CHARS = 40;
const MAX_NAME_BYTES = 255;

/** A file name from a text: its Latin letters, digits and Korean syllables. May be empty. */
export function slugify(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^a-z0-9가-힣]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_SLUG_CHARS)
    .replace(/-$/, '');
}

/** Where the model has named no more than a folder, the file gets the given name there. */
export const nameInFolder = (path: string, name: string) => (path.endsWith('/') ? path + name : path);

/**
 * Pictures and videos may go wherever the model asks, as long as that is inside the project. A name that cannot be
 * saved is refused here, before anything is paid for.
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

/** The first part of the path that is a file. */
async function findFile(root: string, names: readonly string[]): Promise<string | undefined> {
  const { fs, path } = getRunnerPlatform();
  for (let depth = 1; depth <= names.length; depth++) {
    const part = names.slice(0, depth).join('/');
    const status = await fs.stat(path.join(root, part)).catch(() => undefined); // still to be made
    if (status?.isFile) return part;
  }
  return undefined;
}
