import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import type { Account } from './accounts';

export interface Route {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** The decoded groups of the match become the last arguments of `answer`. */
  path: RegExp;
  isPublic?: false;
  /** Returns the value to send as JSON, or undefined for an empty response. Throws a `Refusal` to send an error. */
  answer(request: AuthenticatedRequest, response: ServerResponse, ...parts: string[]): unknown;
}

/** A route that needs no token. */
export interface PublicRoute extends Pick<Route, 'method' | 'path'> {
  isPublic: true;
  answer(request: ReceivedRequest, response: ServerResponse, ...parts: string[]): unknown;
}

export interface ReceivedRequest {
  method: string;
  path: string;
  query: URLSearchParams;
  headers: IncomingMessage['headers'];
  /** Undefined if there is no body or it is not JSON. */
  body: unknown;
  bytes: Buffer;
}

export interface AuthenticatedRequest extends ReceivedRequest {
  /** The account that the request's token belongs to. */
  account: Account;
}

export class Refusal extends Error {
  constructor(
    readonly status: number,
    /** A code for programs, such as `not_found`. */
    message: string,
    /** A sentence for people. */
    readonly sentence?: string,
  ) {
    super(message);
  }
}

/**
 * A network fault to simulate: the request is lost, its response is lost, a school's web filter responds instead,
 * or the response waits until the promise settles.
 */
export type NetworkFault = 'lost' | 'unanswered' | FilterAnswer | Promise<unknown>;

/** The response of a school's web filter: a page that says "Blocked", or an empty body. */
interface FilterAnswer {
  /** The HTTP status. */
  filtered: number;
  isEmpty?: boolean;
}

export interface ServiceServerOptions {
  routes: (Route | PublicRoute)[];
  accountOf(token: string): Account | undefined;
  /** Called for each request. May return a network fault to simulate, or throw a `Refusal`. */
  onRequest(request: ReceivedRequest): NetworkFault | undefined;
}

export function createServiceServer({ routes, accountOf, onRequest }: ServiceServerOptions): Server {
  // No idle timeout: a busy client could send a request on a connection that the server has just closed.
  return createServer({ keepAliveTimeout: 0 }, async (incoming, response) => {
    try {
      const request = await receive(incoming);
      const fate = onRequest(request);
      if (fate === 'lost') throw new ConnectionLost();
      if (typeof fate === 'object' && 'filtered' in fate) return answerAsFilter(response, fate);
      const answer = await dispatch(request, response);
      if (fate === 'unanswered') throw new ConnectionLost();
      await fate;
      if (!response.headersSent) sendJson(response, 200, answer);
    } catch (error) {
      if (response.headersSent || error instanceof ConnectionLost) response.destroy();
      else sendRefusal(response, error);
    }
  });

  function dispatch(request: ReceivedRequest, response: ServerResponse): unknown {
    const account = accountOf(request.headers.authorization?.replace(/^Bearer /, '') ?? '');
    for (const route of routes) {
      const match = route.method === request.method && route.path.exec(request.path);
      if (!match) continue;
      const parts = match.slice(1).map(decodeURIComponent);
      if (route.isPublic) return route.answer(request, response, ...parts);
      if (!account) break;
      return route.answer({ ...request, account }, response, ...parts);
    }
    throw account ? new Refusal(404, 'not_found') : new Refusal(401, 'unauthorized');
  }
}

class ConnectionLost extends Error {}

async function receive(incoming: IncomingMessage): Promise<ReceivedRequest> {
  const { pathname, searchParams } = new URL(incoming.url ?? '/', 'http://localhost');
  const { method = 'GET', headers } = incoming;
  const bytes = await buffer(incoming);
  const [, site] = /^([^.]+)\.localhost(:|$)/.exec(headers.host ?? '') ?? [];
  const path = site ? `/sites/${site}${pathname}` : pathname; // each published site has its own host name
  return { method, path, query: searchParams, headers, body: parseJson(bytes), bytes };
}

function sendJson(response: ServerResponse, status: number, value: unknown): void {
  if (value === undefined) {
    response.writeHead(204).end();
    return;
  }
  response.writeHead(status, { 'Content-Type': 'application/json' });
  response.end(JSON.stringify(value));
}

function answerAsFilter(response: ServerResponse, { filtered, isEmpty }: FilterAnswer): void {
  if (isEmpty) response.writeHead(filtered).end();
  else response.writeHead(filtered, { 'Content-Type': 'text/html' }).end('<!doctype html><h1>Blocked</h1>');
}

/** Sends the error as a code, or as a code with a sentence: the real services use both forms. */
function sendRefusal(response: ServerResponse, error: unknown): void {
  const code = errorMessageOf(error);
  const { status, sentence } = error instanceof Refusal ? error : { status: 500, sentence: undefined };
  sendJson(response, status, { error: sentence ? { code, message: sentence } : code });
}

function parseJson(bytes: Buffer): unknown {
  try {
    return JSON.parse(bytes.toString());
  } catch {
    return undefined; // there is no body, or it is not JSON
  }
}
