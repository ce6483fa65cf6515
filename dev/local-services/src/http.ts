import { createServer, type IncomingMessage, type Server, type ServerResponse } from 'node:http';
import { text } from 'node:stream/consumers';
import { errorMessageOf } from '@zolt/agent-protocol/errors';

export interface Route {
  method: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE';
  /** Its groups arrive as the last arguments of `answer`, decoded. */
  path: RegExp;
  /** Gives what is sent as JSON, or undefined after it answered by itself; throws a `Refusal` to refuse. */
  answer(request: ReceivedRequest, response: ServerResponse, ...parts: string[]): unknown;
}

export interface ReceivedRequest {
  method: string;
  path: string;
  headers: IncomingMessage['headers'];
  /** Undefined when the request had none, or none that is JSON. */
  body: unknown;
}

export class Refusal extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

/** Serves the routes to whoever shows the token, and notes down every request. */
export function createTokenServer(token: string, routes: Route[], requests: ReceivedRequest[]): Server {
  return createServer(async (incoming, response) => {
    try {
      const { pathname } = new URL(incoming.url ?? '/', 'http://localhost');
      const { method = 'GET', headers } = incoming;
      const request = { method, path: pathname, headers, body: parseJson(await text(incoming)) };
      requests.push(request);
      if (headers.authorization !== `Bearer ${token}`) throw new Refusal(401, 'unauthorized');
      const answer = await dispatch(request, response);
      if (!response.headersSent) sendJson(response, 200, answer);
    } catch (error) {
      if (response.headersSent) response.destroy();
      else
        sendJson(response, error instanceof Refusal ? error.status : 500, { error: errorMessageOf(error) });
    }
  });

  function dispatch(request: ReceivedRequest, response: ServerResponse): unknown {
    for (const { method, path, answer } of routes) {
      const match = method === request.method && path.exec(request.path);
      if (match) return answer(request, response, ...match.slice(1).map(decodeURIComponent));
    }
    throw new Refusal(404, 'not_found');
  }
}

function sendJson(response: ServerResponse, status: number, value: unknown): void {
  response.writeHead(status, { 'Content-Type': 'application/json' });
  response.end(JSON.stringify(value));
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined; // a request without a body, or one whose route will refuse it
  }
}
