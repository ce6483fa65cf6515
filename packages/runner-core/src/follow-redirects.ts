/** Where a request has led. */
export interface Destination {
  url: string;
  /** None for an address that may not be asked. */
  response?: Response;
}

/** As many as browsers follow. */
const MAX_REDIRECTS = 20;

/** Asks about each address on the way before anything is sent there. */
export async function followRedirects(
  address: string,
  mayAsk: (url: string) => boolean,
  init: RequestInit,
  fetchImpl: typeof fetch,
): Promise<Destination> {
  let url = address;
  for (let redirects = 0; redirects <= MAX_REDIRECTS; redirects += 1) {
    if (!mayAsk(url)) return { url };
    const response = await fetchImpl(url, { ...init, redirect: 'manual' });
    const target = /^3/.test(`${response.status}`) && response.headers.get('location');
    if (!target) return { url: response.url || url, response };
    url = new URL(target, url).href;
  }
  throw new Error('too many redirects');
}
