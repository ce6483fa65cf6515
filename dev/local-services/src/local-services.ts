import { randomUUID } from 'node:crypto';
import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import { CLOUD_V2_STREAM_PATH } from '@zolt/agent-protocol/cloud-stream';
import { createConversationLog } from './conversation-log';
import { createTokenServer, type ReceivedRequest, Refusal, type Route } from './http';
import { createModelRoute } from './model';
import type { ModelReply, ModelRequest } from './model-reply';

/** Stands in for the agent cloud service and the web platform, at a loopback address. */
export interface LocalServices {
  cloudUrl: string;
  webUrl: string;
  /** The sign-in token that the services accept. */
  token: string;
  /** Adds the model's next replies. With none left, the model answers by a few simple rules. */
  script(...replies: ModelReply[]): void;
  /** Everything that was asked of the services, in order. */
  requests: ReceivedRequest[];
  /** The bodies of the requests to the model, in order. */
  modelRequests(): ModelRequest[];
  close(): Promise<void>;
}

export interface LocalServicesOptions {
  /** A free one unless named. */
  port?: number;
  /** Streams text word by word, as fast as a person reads. */
  isAtReadingSpeed?: boolean;
  /** Keeps the conversations from one run to the next. */
  logFile?: string;
}

const TOKEN_CAP = 1_000_000;

export async function startLocalServices(options: LocalServicesOptions = {}): Promise<LocalServices> {
  const { port = 0, isAtReadingSpeed = false, logFile } = options;
  const token = `local_${randomUUID()}`;
  const requests: ReceivedRequest[] = [];
  const replies: ModelReply[] = [];
  const log = createConversationLog(logFile);
  let usedTokens = 0;

  const routes: Route[] = [
    createModelRoute({
      nextReply: () => replies.shift(),
      isAtReadingSpeed,
      onReply(request, steps) {
        log.record(request, steps);
        for (const step of steps) {
          if (step.type === 'usage') usedTokens += (step.inputTokens ?? 0) + (step.outputTokens ?? 0);
        }
      },
    }),
    {
      method: 'GET',
      path: /^\/v2\/me$/,
      answer: () => ({ name: 'Sam', email: 'sam@example.org', role: 'student', accountId: 'local-student' }),
    },
    {
      method: 'GET',
      path: /^\/v2\/usage$/,
      answer: () => ({
        used: usedTokens,
        cap: TOKEN_CAP,
        unlimited: false,
        remaining: Math.max(0, TOKEN_CAP - usedTokens),
      }),
    },
    { method: 'GET', path: /^\/v2\/conversations$/, answer: () => ({ conversations: log.list() }) },
    {
      method: 'GET',
      path: /^\/v2\/conversations\/([^/]+)\/messages$/,
      answer: (_request, _response, id = '') => ({ messages: log.messages(id) }),
    },
    {
      method: 'DELETE',
      path: /^\/v2\/conversations\/([^/]+)$/,
      answer(_request, _response, id = '') {
        if (!log.remove(id)) throw new Refusal(404, 'not_found');
        return {};
      },
    },
  ];

  const server = createTokenServer(token, routes, requests);
  server.listen(port, '127.0.0.1');
  await once(server, 'listening');
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;

  return {
    cloudUrl: url,
    webUrl: url,
    token,
    script: (...next) => void replies.push(...next),
    requests,
    modelRequests: () =>
      requests.filter(({ path }) => path === CLOUD_V2_STREAM_PATH).map(({ body }) => body as ModelRequest),
    async close() {
      const closed = once(server, 'close');
      server.close();
      server.closeAllConnections();
      await closed;
    },
  };
}
