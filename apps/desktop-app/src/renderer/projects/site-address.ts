const MAX_LABEL_CHARS = 40;

/** Predicts the subdomain that the platform will most likely make of the student's text. */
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
