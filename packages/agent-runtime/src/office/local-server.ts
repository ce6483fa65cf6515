import { randomBytes, timingSafeEqual } from 'node:crypto';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { isRecord } from '@zolt/agent-protocol/records';
import { forOwnUser } from '../own-user';
import type { ApprovalClosedPayload, ApprovalRequestPayload } from '../protocol/cards';
import type { StreamEventPayload } from '../protocol/chat';
import { createEventStreams } from './event-streams';
import { isMeantForLoopback, Refusal, readJsonBody, readTarget, sendJson } from './http';
import { createOfficeRoutes, type OfficeServices, textOf } from './routes';
import { proveToken } from './step-aside';

/** The web office: lets paired pages of the maker's site use the same agent as the window. */
export interface LocalServer {
  readonly port: number;
  /** Paired pages send this token with their requests. */
  readonly token: string;
  /** Locks out all paired pages. Returns the token for pages that pair from now on. */
  revokePairings(): string;
  /**
   * Sets the stored token, which may become readable only after the server has started. Pages that paired in an earlier
   * run then have access again.
   */
  useToken(token: string): void;
  publish(payload: StreamEventPayload): void;
  publishApproval(request: Pick<ApprovalRequestPayload, 'toolUseId' | 'toolName' | 'input'>): void;
  publishApprovalClosed(closed: Pick<ApprovalClosedPayload, 'toolUseId'>): void;
  publishSyncStatus(payload: object): void;
  publishSyncVersion(payload: object): void;
  /** Number of open event streams. */
  watcherCount(): number;
  close(): Promise<void>;
}

export interface LocalServerOptions extends OfficeServices {
  /** Origins whose pages may send requests. */
  getAllowedOrigins(): readonly string[];
  /** Asks the student whether the page may pair. */
  confirmPairing(request: PairingRequest): Promise<boolean>;
  appVersion: string;
  token?: string;
  port?: number;
  /** The program that runs the server: "app" or "daemon". */
  host?: string;
  pairingMode?: string;
  /** Most requests wait for this promise, because there is no data to answer with during a sign-in. */
  settled?(): Promise<void>;
  /** Called to free the port for the app. If undefined, the server refuses to step aside. */
  onStepAside?(): void;
  /**
   * Whether the server steps aside only for a caller that proves to know the token. The response then contains the
   * server's own proof.
   */
  stepsAsideOnProof?: boolean;
}

export interface PairingRequest {
  origin: string;
  code?: string;
}

/** The response of `GET /health`, which needs no token. */
export interface OfficeHealth {
  ok: true;
  name: 'zolt-agent';
  version: string;
  /** Whether there is an agent, even if it is busy. */
  ready: boolean;
  busy: boolean;
  pairing: string;
  host: string;
}

export const LOCAL_SERVER_PORT = 4317;
const STEP_ASIDE_DELAY_MS = 50;
/**
 * How long an origin cannot ask to pair again after the student has refused. Any program that serves pages under an
 * allowed origin could otherwise keep asking.
 */
export const REFUSAL_MS = 60_000;

export async function startLocalServer(options: LocalServerOptions): Promise<LocalServer> {
  let token = options.token ?? newToken();
  let isPairing = false;
  /** For each refused origin, the `performance.now()` from which its pages may ask again. */
  const refusedUntil = new Map<string, number>();
  const streams = createEventStreams();
  const routes = createOfficeRoutes(options, streams.publish);

  const server = createServer(
    forOwnUser((request, response) => {
      answer(request, response).catch((error) => {
        if (response.headersSent) response.end();
        else if (error instanceof Refusal) sendJson(response, error.status, { error: error.message });
        else sendJson(response, 500, { error: 'internal' });
      });
    }),
  );

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    if (!isMeantForLoopback(request)) throw new Refusal(403, 'host_not_allowed');
    const { origin } = request.headers;
    if (origin !== undefined) {
      if (!options.getAllowedOrigins().includes(origin)) throw new Refusal(403, 'origin_not_allowed');
      allowOrigin(response, origin);
    }
    if (request.method === 'OPTIONS') return void response.writeHead(204).end();

    const target = readTarget(request);
    const name = `${request.method} ${target?.pathname}`;
    if (name === 'GET /health') return sendJson(response, 200, describeHealth());
    if (name === 'POST /step-aside') return stepAside(origin, request, response);
    await options.settled?.();
    if (name === 'POST /pair') return sendJson(response, 200, { token: await pair(origin, request) });

    const given = readBearer(request);
    if (given === null || !tokenMatches(token, given)) throw new Refusal(401, 'unauthorized');
    if (name === 'GET /events') return streams.open(response);
    const route = routes.get(name);
    if (!route || !target) throw new Refusal(404, 'not_found');
    const body = await route({ query: target.searchParams, readBody: () => readBody(request) });
    sendJson(response, name === 'POST /chat' ? 202 : 200, body);
  }

  function describeHealth(): OfficeHealth {
    const host = options.getHost();
    return {
      ok: true,
      name: 'zolt-agent',
      version: options.appVersion,
      ready: host !== null,
      busy: host?.isBusy() ?? false,
      pairing: options.pairingMode ?? 'dialog',
      host: options.host ?? 'app',
    };
  }

  async function stepAside(
    origin: string | undefined,
    request: IncomingMessage,
    response: ServerResponse,
  ): Promise<void> {
    const { onStepAside, stepsAsideOnProof } = options;
    if (origin !== undefined) throw new Refusal(403, 'not_for_browsers');
    if (!onStepAside) throw new Refusal(409, 'cannot_step_aside');
    const proof = stepsAsideOnProof && { proof: answerProof(await readBody(request)) };
    sendJson(response, 200, { ok: true, ...proof });
    setTimeout(onStepAside, STEP_ASIDE_DELAY_MS);
  }

  function answerProof({ nonce, proof }: Record<string, unknown>): string {
    const isProven =
      typeof nonce === 'string' &&
      typeof proof === 'string' &&
      tokenMatches(proveToken(token, 'app', nonce), proof);
    if (!isProven) throw new Refusal(403, 'proof_required');
    return proveToken(token, 'daemon', nonce);
  }

  async function pair(origin: string | undefined, request: IncomingMessage): Promise<string> {
    if (origin === undefined) throw new Refusal(403, 'origin_required');
    if (isPairing) throw new Refusal(429, 'pairing_in_progress');
    if (performance.now() < (refusedUntil.get(origin) ?? 0)) throw new Refusal(403, 'pairing_denied');
    isPairing = true;
    try {
      const { code } = await readBody(request).catch(() => ({ code: undefined }));
      const shownCode = textOf(code);
      if (!(await options.confirmPairing({ origin, ...(shownCode && { code: shownCode }) }))) {
        refusedUntil.set(origin, performance.now() + REFUSAL_MS);
        throw new Refusal(403, 'pairing_denied');
      }
      // A failure does no harm here: each message calls this again before its turn starts.
      await options.enterFreeWorkspace?.().catch(() => {});
      return token;
    } finally {
      isPairing = false;
    }
  }

  await new Promise<void>((resolve, reject) => {
    server.once('error', reject);
    server.listen(options.port ?? LOCAL_SERVER_PORT, '127.0.0.1', () => {
      server.off('error', reject);
      resolve();
    });
  });

  return {
    port: (server.address() as AddressInfo).port,
    get token() {
      return token;
    },
    revokePairings() {
      token = newToken();
      streams.endAll();
      return token;
    },
    useToken(given) {
      token = given;
    },
    publish: ({ event }) => streams.publish(event),
    publishApproval: ({ toolUseId, toolName, input }) =>
      streams.publish({ type: 'approval_request', toolUseId, toolName, input }),
    publishApprovalClosed: ({ toolUseId }) => streams.publish({ type: 'approval_closed', toolUseId }),
    publishSyncStatus: (payload) => streams.publish({ type: 'sync_status', ...payload }),
    publishSyncVersion: (payload) => streams.publish({ type: 'sync_version', ...payload }),
    watcherCount: streams.count,
    close() {
      streams.endAll();
      const closed = new Promise<void>((resolve) => server.close(() => resolve()));
      server.closeAllConnections(); // an unfinished request, such as a pairing, would delay `close`
      return closed;
    },
  };
}

/** True also if the system reserves the port, as Windows does with some ranges. */
export function isPortInUse(error: unknown): boolean {
  return isRecord(error) && (error.code === 'EADDRINUSE' || error.code === 'EACCES');
}

/** Compares in constant time, because the duration could reveal how much of the token is right. */
export function tokenMatches(expected: string, given: string): boolean {
  const [a, b] = [Buffer.from(expected), Buffer.from(given)];
  return a.length === b.length && timingSafeEqual(a, b);
}

export function readBearer({ headers }: IncomingMessage): string | null {
  return /^Bearer +(.*)$/i.exec(headers.authorization?.trim() ?? '')?.[1] ?? null;
}

function newToken(): string {
  return randomBytes(32).toString('hex');
}

function allowOrigin(response: ServerResponse, origin: string): void {
  response.setHeader('Access-Control-Allow-Origin', origin);
  response.setHeader('Access-Control-Allow-Private-Network', 'true');
  response.setHeader('Access-Control-Allow-Headers', 'authorization, content-type');
  response.setHeader('Access-Control-Allow-Methods', 'GET, POST, OPTIONS');
  response.setHeader('Vary', 'Origin');
}

/**
 * Returns the JSON object in the body, or an empty object for any other JSON. Throws a refusal if the body cannot be
 * read.
 */
async function readBody(request: IncomingMessage): Promise<Record<string, unknown>> {
  try {
    const body = await readJsonBody(request);
    return isRecord(body) ? body : {};
  } catch {
    throw new Refusal(400, 'bad_body');
  }
}
