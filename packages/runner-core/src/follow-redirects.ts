/** Where a request ended after all redirects. */
export interface Destination {
  url: string;
  /** Undefined if `url` is not allowed. No request was sent to it then. */
  response?: Response;
}

/** The same limit as in browsers. */
const MAX_REDIRECTS = 20;

/** Follows redirects, but sends no request to a URL that `isAllowed` rejects. */
export async function followRedirects(
  startUrl: string,
  isAllowed: (url: string) => boolean,
  init: RequestInit,
  fetchImpl: typeof fetch,
): Promise<Destination> {
  let url = startUrl;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    if (!isAllowed(url)) return { url };
    const response = await fetchImpl(url, { ...init, redirect: 'manual' });
    const target = /^3/.test(`${response.status}`) && response.headers.get('location');
    if (!target) return { url: response.url || url, response };
    url = new URL(target, url).href;
  }
  throw new Error('too many redirects');
}
