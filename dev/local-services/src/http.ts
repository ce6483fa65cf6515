import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { buffer } from 'node:stream/consumers';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import type { Account } from './accounts';

export interface Route {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** Its groups arrive as the last arguments of `answer`, decoded. */
  path: RegExp;
  isPublic?: false;
  /** Gives what is sent as JSON, or undefined for an empty answer; throws a `Refusal` to refuse. */
  answer(request: SignedRequest, response: ServerResponse, ...parts: string[]): unknown;
}

/** A route for whoever knows the address. */
export interface PublicRoute extends Pick<Route, 'method' | 'path'> {
  isPublic: true;
  answer(request: ReceivedRequest, response: ServerResponse, ...parts: string[]): unknown;
}

export interface ReceivedRequest {
  method: string;
  path: string;
  query: URLSearchParams;
  headers: IncomingMessage['headers'];
  /** Undefined when the request had none, or none that is JSON. */
  body: unknown;
  bytes: Buffer;
}

export interface SignedRequest extends ReceivedRequest {
  /** Whoever the request's token belongs to. */
  account: Account;
}

export class Refusal extends Error {
  constructor(
    readonly status: number,
    /** A code for programs. */
    message: string,
    /** A sentence for people. */
    readonly sentence?: string,
  ) {
    super(message);
  }
}

/**
 * What happens to a request on its way: it is lost before the service sees it, its answer is lost, a school's filter
 * answers it, or the answer is held back until the promise settles.
 */
export type Fate = 'lost' | 'unanswered' | FilterAnswer | Promise<unknown>;

/** A page of the filter's own, or nothing at all. */
interface FilterAnswer {
  /** The HTTP status. */
  filtered: number;
  isEmpty?: boolean;
}

export interface ServiceServerOptions {
  routes: (Route | PublicRoute)[];
  accountOf(token: string): Account | undefined;
  /** Notes the request down, and may decide that something happens to it, or throw a `Refusal`. */
  onRequest(request: ReceivedRequest): Fate | undefined;
}

export function createServiceServer({ routes, accountOf, onRequest }: ServiceServerOptions): Server {
  // A busy caller could take a connection for open that has just been closed for being idle.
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
  const path = site ? `/sites/${site}${pathname}` : pathname; // published sites have names of their own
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

/** The real services use both forms. */
function sendRefusal(response: ServerResponse, error: unknown): void {
  const code = errorMessageOf(error);
  const { status, sentence } = error instanceof Refusal ? error : { status: 500, sentence: undefined };
  sendJson(response, status, { error: sentence ? { code, message: sentence } : code });
}

function parseJson(bytes: Buffer): unknown {
  try {
    return JSON.parse(bytes.toString());
  } catch {
    return undefined; // a request without a body, or one whose route will refuse it
  }
}
