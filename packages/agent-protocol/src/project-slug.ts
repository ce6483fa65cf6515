export const MAX_PROJECT_SLUG_LENGTH = 60;

const FNV_OFFSET_BASIS = 2166136261;
const FNV_PRIME = 16777619;

/** Converts the name of a project for use in a URL. Undefined if the name has neither letters nor digits. */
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

/** Unlike standard FNV-1a, hashes code points instead of bytes. */
function fnv1a(text: string): number {
  let hash = FNV_OFFSET_BASIS;
  for (const character of text) {
    hash = Math.imul(hash ^ (character.codePointAt(0) ?? 0), FNV_PRIME);
  }
  return hash >>> 0;
}
