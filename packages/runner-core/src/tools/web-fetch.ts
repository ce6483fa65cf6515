import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { cutText } from '@zolt/agent-protocol/whole-characters';
import type { ToolOutcome } from '../engine-types';
import { type Destination, followRedirects } from '../follow-redirects';
import type { PartialText } from './html-text';

export interface WebFetchInput {
  /** As the model wrote it. */
  url: string;
  /** What the model wants to learn. Never sent to the server, only repeated in the result. */
  prompt: string;
}

interface WebFetchCacheEntry {
  text: string;
  fetchedAt: number;
  finalUrl: string;
}

const MAX_CONTENT_CHARS = 30_000;
/** Keeps an endless page from filling the memory. Normal pages yield enough text long before this limit. */
const MAX_BODY_BYTES = 5 * 1024 * 1024;
const MAX_META_BYTES = 4096;
const CACHE_TTL_MS = 15 * 60 * 1000;
/** Timeout for the response headers. The body has no timeout. */
const REQUEST_TIMEOUT_MS = 20 * 1000;
const TRUNCATED_MARKER = ' […truncated]';
const REQUEST_HEADERS = {
  'User-Agent': 'ZOLT-Agent-WebFetch/1.0',
  Accept: 'text/html, text/plain, application/json;q=0.9, */*;q=0.5',
};

/** Shared by every conversation of the process. */
const cache = new Map<string, WebFetchCacheEntry>();

/** Fetches a web page as plain text. Errors are returned as a result for the model. */
export async function executeWebFetch(
  input: WebFetchInput,
  signal: AbortSignal,
  fetchImpl: typeof fetch = fetch,
): Promise<ToolOutcome> {
  const address = input.url.trim();
  if (!address) return errorOutcome('web_fetch: url is empty.');
  if (!URL.canParse(address)) return errorOutcome(`web_fetch: invalid URL: ${address}`);
  const url = new URL(address);
  if (url.protocol !== 'https:') return errorOutcome(refusalOf(url));

  const key = url.href;
  const now = Date.now();
  const cached = cache.get(key);
  if (cached && now - cached.fetchedAt < CACHE_TTL_MS) {
    return successOutcome(input.prompt, key, cached.finalUrl, cached.text, true);
  }

  const connection = new AbortController();
  try {
    const page = await fetchPage(url, signal, connection, fetchImpl);
    if ('error' in page) return errorOutcome(page.error);
    cache.set(key, { ...page, fetchedAt: now });
    return successOutcome(input.prompt, key, page.finalUrl, page.text, false);
  } finally {
    connection.abort(); // closes the connection if the body was not read to its end
  }
}

async function fetchPage(
  url: URL,
  callerSignal: AbortSignal,
  connection: AbortController,
  fetchImpl: typeof fetch,
): Promise<{ text: string; finalUrl: string } | { error: string }> {
  const signal = composeSignals(callerSignal, connection.signal);
  const headersTimer = setTimeout(() => connection.abort(), REQUEST_TIMEOUT_MS);
  let destination: Destination;
  try {
    // A redirect to plain HTTP could otherwise reach a server on this computer.
    const isAllowed = (address: string) => address.startsWith('https:');
    destination = await followRedirects(url.href, isAllowed, { headers: REQUEST_HEADERS, signal }, fetchImpl);
  } catch (error) {
    if (signal.aborted) return { error: 'web_fetch: request was cancelled or timed out.' };
    return { error: `web_fetch failed: ${errorMessageOf(error)}` };
  } finally {
    clearTimeout(headersTimer);
  }
  const { response, url: finalUrl } = destination;
  if (response && !response.ok) {
    return { error: `web_fetch: HTTP ${response.status} ${response.statusText} for ${url.href}` };
  }

  const final = new URL(finalUrl);
  if (final.host !== url.host) {
    return {
      error:
        `web_fetch: ${url.href} redirected to a different host (${final.host}). ` +
        `Retry with the redirected URL if you trust it: ${finalUrl}`,
    };
  }
  if (!response) return { error: refusalOf(final) };

  let body: PartialText;
  try {
    body = await readBody(response);
  } catch (error) {
    return { error: `web_fetch: cannot read response body: ${errorMessageOf(error)}` };
  }
  const isHtml = response.headers.get('content-type')?.toLowerCase().includes('text/html');
  if (!isHtml) return { text: capText(body), finalUrl };
  const { htmlToPlainText } = await import('./html-text'); // imported on demand to keep the app's start fast
  return { text: capText(htmlToPlainText(body)), finalUrl };
}

function refusalOf({ host, pathname, search }: URL): string {
  return `web_fetch refuses non-HTTPS URLs. Retry with https://${host}${pathname}${search}`;
}

/** Returns a signal that aborts as soon as one of the two does. The listeners are then removed. */
function composeSignals(parent: AbortSignal, child: AbortSignal): AbortSignal {
  if (parent.aborted) return parent;
  if (child.aborted) return child;
  const either = new AbortController();
  for (const input of [parent, child]) {
    input.addEventListener('abort', () => either.abort(input.reason), { once: true, signal: either.signal });
  }
  return either.signal;
}

async function readBody(response: Response): Promise<PartialText> {
  if (!response.body) return { text: await response.text(), cut: false };
  const bytes = new Uint8Array(MAX_BODY_BYTES);
  let length = 0;
  let cut = false;
  for await (const chunk of response.body) {
    const piece = chunk.subarray(0, MAX_BODY_BYTES - length);
    bytes.set(piece, length);
    length += piece.length;
    cut = piece.length < chunk.length;
    if (cut) break;
  }
  return {
    text: decodePage(bytes.subarray(0, length), response.headers.get('content-type') ?? '', cut),
    cut,
  };
}

/**
 * Decodes a page. Many older Korean pages are not in UTF-8; the response header or the beginning of the page then names
 * the encoding.
 */
function decodePage(bytes: Uint8Array, contentType: string, isCut: boolean): string {
  try {
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes, { stream: isCut });
  } catch {
    const beginning = new TextDecoder('latin1').decode(bytes.subarray(0, MAX_META_BYTES));
    const names = `${contentType} ${beginning}`.matchAll(/charset\s*=\s*["']?([\w-]+)/gi);
    const charset = [...names].map(([, name = '']) => name).find((name) => !/^utf-?8$/i.test(name));
    return decodeAs(charset ?? 'utf-8', bytes);
  }
}

function decodeAs(charset: string, bytes: Uint8Array): string {
  try {
    return new TextDecoder(charset).decode(bytes);
  } catch {
    return new TextDecoder().decode(bytes); // unknown encoding
  }
}

function capText({ text, cut }: PartialText): string {
  return cut || text.length > MAX_CONTENT_CHARS ? cutText(text, MAX_CONTENT_CHARS) + TRUNCATED_MARKER : text;
}

function successOutcome(
  prompt: string,
  requestedUrl: string,
  finalUrl: string,
  text: string,
  fromCache: boolean,
): ToolOutcome {
  const lines = [
    `URL: ${requestedUrl}`,
    ...(finalUrl === requestedUrl ? [] : [`Final URL (after redirect): ${finalUrl}`]),
    `Prompt: ${prompt}`,
    fromCache ? 'Cache: HIT (within 15 min)' : 'Cache: MISS',
    '',
    '---',
    text,
  ];
  return { content: [{ type: 'text', text: lines.join('\n') }], failed: false };
}

function errorOutcome(message: string): ToolOutcome {
  return { content: [{ type: 'error', message }], failed: true };
}
