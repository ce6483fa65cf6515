const MAX_LABEL_CHARS = 40;

/** The first part of a site's address, as the platform will most likely make it of a wish. */
export function slugifySubdomainPreview(text: string): string {
  return text
    .normalize('NFKD')
    .replace(/[\u0300-\u036f]/g, '')
    .toLowerCase()
    .replace(/[^a-z0-9]+/g, '-')
    .replace(/^-|-$/g, '')
    .slice(0, MAX_LABEL_CHARS)
    .replace(/-$/, '');
}
