import {
  assertRealPathInside,
  resolveWithinWorkspace,
  type WorkspacePathCheck,
} from '../portable/workspace-policy';

const MAX_SLUG_CHARS = 40;

/** A file name from a text: its Latin letters, digits and Korean syllables. May be empty. */
export function slugify(text: string): string {
  return text
    .toLowerCase()
    .replace(/[^a-z0-9가-힣]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_SLUG_CHARS)
    .replace(/-$/, '');
}

/** Pictures and videos may go wherever the model asks, as long as that is inside the project. */
export async function locateNewFile(root: string, path: string): Promise<WorkspacePathCheck> {
  const named = resolveWithinWorkspace(root, path, { allowDenied: true });
  if (!named.ok) return named;
  const real = await assertRealPathInside(root, named.path.absolute);
  return real.ok ? named : real;
}
