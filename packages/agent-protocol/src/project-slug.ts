export const MAX_PROJECT_SLUG_LENGTH = 60;

const FNV_OFFSET_BASIS = 2166136261;
const FNV_PRIME = 16777619;

/** The name of a project as it can stand in an address; undefined when it has no letter and no digit. */
export function projectSlugFromName(name: string): string | undefined {
  if (!/[\p{L}\p{N}]/u.test(name)) return undefined;
  const slug = name
    .toLowerCase()
    .replace(/[^a-z0-9-]+/g, '-')
    .replace(/^-+|-+$/g, '')
    .slice(0, MAX_PROJECT_SLUG_LENGTH)
    .replace(/-+$/, '');
  return slug || `project-${fnv1a(name.normalize('NFC')).toString(36)}`;
}

/** Over code points, not bytes. */
function fnv1a(text: string): number {
  let hash = FNV_OFFSET_BASIS;
  for (const character of text) {
    hash = Math.imul(hash ^ (character.codePointAt(0) ?? 0), FNV_PRIME);
  }
  return hash >>> 0;
}
