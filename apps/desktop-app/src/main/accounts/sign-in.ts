import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import { mt } from '@zolt/agent-runtime/i18n/main-texts';
import { forOwnUser } from '@zolt/agent-runtime/own-user';
import { landingHtml } from './landing-page';

export type SignInResult =
  { ok: true; token: string } | { ok: false; reason: 'internal' | 'timeout'; detail?: string };

export interface SignInOptions {
  /** URL of the sign-in page, which redirects the browser to the app with the token. */
  signInUrl: string;
  /** Opens a URL in the student's browser; rejects if that fails. */
  openUrl(url: string): Promise<void>;
  /** Called with the URL if the browser did not open, so that the student can open it. */
  showUrl(url: string): void;
}

interface CallbackAnswer {
  status: number;
  contentType: string;
  body: string;
  /** Set only if the request has the `state` of this sign-in. */
  token?: string;
}

export const SIGN_IN_TIMEOUT_MS = 5 * 60_000;

/** Signs in through the student's browser, which sends the token to a temporary local port. */
export async function performSignInFlow({
  signInUrl,
  openUrl,
  showUrl,
}: SignInOptions): Promise<SignInResult> {
  if (!URL.canParse(signInUrl)) return { ok: false, reason: 'internal', detail: `no address: ${signInUrl}` };
  const state = randomBytes(16).toString('base64url');
  let loopback: Awaited<ReturnType<typeof spawnLoopback>>;
  try {
    loopback = await spawnLoopback();
  } catch (error) {
    return { ok: false, reason: 'internal', detail: `loopback bind failed: ${errorMessageOf(error)}` };
  }

  const { server, port } = loopback;
  const page = new URL(signInUrl);
  page.searchParams.set('state', state);
  page.searchParams.set('callback', `http://127.0.0.1:${port}/callback`);
  let timer: NodeJS.Timeout | undefined;
  let isOver = false;
  const result = await new Promise<SignInResult>((resolve) => {
    const answer = forOwnUser(({ url = '' }, response) => {
      const { status, contentType, body, token } = answerCallback(url, state, isOver);
      // The URL contains the token, so the browser must not cache the page.
      const headers = { 'Content-Type': contentType, 'Cache-Control': 'no-store', Connection: 'close' };
      response.writeHead(status, headers).end(body);
      if (token) resolve({ ok: true, token });
    });
    server.on('request', answer);
    timer = setTimeout(resolve, SIGN_IN_TIMEOUT_MS, { ok: false, reason: 'timeout' });
    openUrl(page.href).catch((error) => {
      console.warn(`[ZOLT] the browser did not open: ${errorMessageOf(error)}`);
      showUrl(page.href);
    });
  });
  clearTimeout(timer);
  isOver = true;
  if (result.ok) server.close();
  else server.unref(); // answers late callbacks until the app exits
  return result;
}

export async function spawnLoopback(): Promise<{ server: Server; port: number }> {
  const server = createServer().listen(0, '127.0.0.1');
  await once(server, 'listening');
  return { server, port: (server.address() as AddressInfo).port };
}

function answerCallback(target: string, expectedState: string, isOver: boolean): CallbackAnswer {
  const base = 'http://127.0.0.1';
  const url = URL.canParse(target, base) ? new URL(target, base) : undefined;
  if (url?.pathname !== '/callback') return { status: 404, contentType: 'text/plain', body: 'Not found' };

  const page = (status: number, title: CatalogueKey, message: CatalogueKey) => ({
    status,
    contentType: 'text/html; charset=utf-8',
    body: landingHtml(mt(title), mt(message)),
  });
  const { searchParams } = url;
  if (searchParams.get('state') !== expectedState) {
    return page(400, 'authPage.signInFailed.title', 'authPage.stateMismatch.message');
  }
  if (isOver) return page(410, 'authPage.signInFailed.title', 'authPage.timedOut.message');
  const token = searchParams.get('token');
  if (!token) return page(400, 'authPage.signInFailed.title', 'authPage.missingToken.message');
  return { ...page(200, 'authPage.signInComplete.title', 'authPage.signInComplete.message'), token };
}
