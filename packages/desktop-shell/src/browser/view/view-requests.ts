import type { ViewOptions } from '../../shell';
import type { PausedRequest, WebHeader, WebResponse } from '../web-request';
import { readLocalFile } from './local-file';
import { createViewAddresses, fileOf, leadsToFile } from './view-address';

/** Decides what a view may load. */
export interface ViewRequests {
  /** Allows a URL that the app itself wants to show. Returns the URL that the browser has to load instead. */
  admit(url: string): string;
  /** Answers a request for the view's own document, or for a file. */
  answer(request: PausedRequest): Promise<void>;
  /** Returns the URL of the last page that its server returned for a GET request with status 200. */
  lastFound(): string | undefined;
  toApp(url: string): string;
  /** Why the last document could not be loaded, such as "ERR_CONNECTION_REFUSED". */
  failure(): string;
}

export type AskBrowser = <Result>(method: string, params: object) => Promise<Result>;

export function createViewRequests(
  { mayNavigate, runsApart = false }: ViewOptions,
  isByPerson: () => boolean,
  ask: AskBrowser,
): ViewRequests {
  const addresses = createViewAddresses(runsApart);
  const admitted = new Set<string>();
  let failure = 'ERR_FAILED';
  let lastFoundUrl: string | undefined;

  async function answerDocument({ requestId, request }: PausedRequest): Promise<void> {
    const url = addresses.toBrowser(request.url);
    const isAllowed = admitted.has(url) || (mayNavigate?.(addresses.toApp(url), isByPerson()) ?? true);
    if (!isAllowed) {
      await ask('Fetch.failRequest', { requestId, errorReason: 'Aborted' });
    } else if (url !== request.url) {
      const responseHeaders = [{ name: 'Location', value: url }];
      await ask('Fetch.fulfillRequest', { requestId, responseCode: 307, responseHeaders });
    } else {
      await ask('Fetch.continueRequest', { requestId });
    }
  }

  async function answerFile({ requestId, request, resourceType }: PausedRequest): Promise<void> {
    try {
      if (!admitted.has(request.url)) throw new Error('The app has not asked for this file.');
      const { Range, range = Range } = request.headers;
      const response = await readLocalFile(fileOf(request.url), range);
      const isPage = resourceType === 'Document' && response.responseHeaders.some(isPicture);
      await ask('Fetch.fulfillRequest', { requestId, ...(isPage ? PICTURE_PAGE : response) });
    } catch {
      await ask('Fetch.failRequest', { requestId, errorReason: 'AddressUnreachable' });
    }
  }

  /** Passes a response on without the headers that forbid frames: the view should behave like a window of its own. */
  async function passResponse({ requestId, request, ...response }: PausedRequest): Promise<void> {
    const { responseStatusCode: responseCode, responseHeaders = [] } = response;
    const isRedirect = responseCode !== undefined && responseCode >= 300 && responseCode < 400;
    if (isRedirect) return ask('Fetch.continueRequest', { requestId }); // a redirect has no body, and shows nothing
    if (responseCode === 200 && request.method === 'GET') lastFoundUrl = request.url;
    if (responseHeaders.some(isPicture)) return ask('Fetch.fulfillRequest', { requestId, ...PICTURE_PAGE });
    if (!responseHeaders.some(forbidsFrames)) return ask('Fetch.continueRequest', { requestId });
    const { body, base64Encoded } = await ask<{ body: string; base64Encoded: boolean }>(
      'Fetch.getResponseBody',
      { requestId },
    );
    await ask('Fetch.fulfillRequest', {
      requestId,
      responseCode,
      responseHeaders: allowFrames(responseHeaders),
      body: base64Encoded ? body : Buffer.from(body).toString('base64'),
    });
  }

  const isAdmitted = (browserUrl: string) => admitted.has(withoutFragment(browserUrl));
  /** Leaves the URL of a refused file as it is. As a `file:` URL, it would be allowed the next time. */
  const toApp = (url: string) => (leadsToFile(url) && !isAdmitted(url) ? url : addresses.toApp(url));

  return {
    admit(url) {
      const browserUrl = addresses.toBrowser(url);
      // Only `file:` URLs give access to files: a page, a command or the agent may have made up a URL of `FILE_ORIGIN`.
      if (!leadsToFile(browserUrl) || url.startsWith('file:')) admitted.add(withoutFragment(browserUrl));
      return browserUrl;
    },
    async answer(request) {
      if (request.responseErrorReason) {
        failure = `ERR${request.responseErrorReason.replace(/[A-Z]/g, '_$&').toUpperCase()}`;
        await ask('Fetch.continueRequest', { requestId: request.requestId });
      } else if (request.responseStatusCode) await passResponse(request);
      else if (leadsToFile(request.request.url)) await answerFile(request);
      else await answerDocument(request);
    },
    lastFound: () => lastFoundUrl && toApp(lastFoundUrl),
    toApp,
    failure: () => failure,
  };
}

function withoutFragment(url: string): string {
  return url.split('#', 1).join();
}

/** Scales a large image to fit the view. In a frame, the browser itself would show only the image's corner. */
const PICTURE_PAGE: WebResponse = {
  responseCode: 200,
  responseHeaders: [{ name: 'Content-Type', value: 'text/html' }],
  body: Buffer.from(`<!doctype html><meta name="color-scheme" content="light dark">
    <style>img { position: fixed; inset: 0; margin: auto; max-width: 100%; max-height: 100% }</style>
    <img alt=""><script>document.images[0].src = location.href</script>`).toString('base64'),
};

function isPicture({ name, value }: WebHeader): boolean {
  return /^content-type$/i.test(name) && /^image\/(?!svg)/.test(value);
}

const FRAME_RULE = /\bframe-ancestors\b[^;]*;?/i;

function forbidsFrames({ name, value }: WebHeader): boolean {
  return (
    /^x-frame-options$/i.test(name) || (/^content-security-policy$/i.test(name) && FRAME_RULE.test(value))
  );
}

/** Also removes headers that are wrong for a body that the browser has already decompressed. */
function allowFrames(headers: readonly WebHeader[]): WebHeader[] {
  return headers
    .filter(
      ({ name }) => !/^(x-frame-options|content-encoding|content-length|transfer-encoding)$/i.test(name),
    )
    .map(({ name, value }) => ({
      name,
      value: forbidsFrames({ name, value }) ? value.replace(FRAME_RULE, '') : value,
    }));
}
