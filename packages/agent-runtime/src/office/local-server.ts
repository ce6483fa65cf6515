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

/** The web office: pages of the maker's site that the student has paired drive the same agent as the window. */
export interface LocalServer {
  readonly port: number;
  /** What a paired page proves itself with. */
  readonly token: string;
  /** Locks every paired page out, and gives the token for those that pair from now on. */
  revokePairings(): string;
  /** For a token that was read only after the start: lets in the pages that were paired before. */
  useToken(token: string): void;
  publish(payload: StreamEventPayload): void;
  publishApproval(request: Pick<ApprovalRequestPayload, 'toolUseId' | 'toolName' | 'input'>): void;
  publishApprovalClosed(closed: Pick<ApprovalClosedPayload, 'toolUseId'>): void;
  publishSyncStatus(payload: object): void;
  publishSyncVersion(payload: object): void;
  /** How many pages follow the events. */
  watcherCount(): number;
  close(): Promise<void>;
}

export interface LocalServerOptions extends OfficeServices {
  /** The web pages that may talk to the office at all. */
  getAllowedOrigins(): readonly string[];
  /** Asks the student. */
  confirmPairing(request: PairingRequest): Promise<boolean>;
  appVersion: string;
  token?: string;
  port?: number;
  /** Who serves: "app" or "daemon". */
  host?: string;
  pairingMode?: string;
  /** Calls wait for it: while somebody signs in, there is nothing to answer from. */
  settled?(): Promise<void>;
  /** Gives the port up to the app. Without it the server stays. */
  onStepAside?(): void;
  /** Leaves only for who proves to know the token, and proves it in turn. */
  stepsAsideOnProof?: boolean;
}

export interface PairingRequest {
  origin: string;
  code?: string;
}

/** Everybody on this computer may ask for it. */
export interface OfficeHealth {
  ok: true;
  name: 'zolt-agent';
  version: string;
  /** There is an agent to talk to. */
  ready: boolean;
  busy: boolean;
  pairing: string;
  host: string;
}

export const LOCAL_SERVER_PORT = 4317;
const STEP_ASIDE_DELAY_MS = 50;
/** Who was refused does not ask the student again so soon: other programs serve pages under known origins too. */
export const REFUSAL_MS = 60_000;

export async function startLocalServer(options: LocalServerOptions): Promise<LocalServer> {
  let token = options.token ?? newToken();
  let isPairing = false;
  /** By origin, until when it is turned away unasked. */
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
      // Where the agent stands is asked again before it gets to work.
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
      server.closeAllConnections(); // a call that still waits, say for the student, would hold it
      return closed;
    },
  };
}

/** By another program, or kept by the system for itself, as Windows does with ranges of them. */
export function isPortInUse(error: unknown): boolean {
  return isRecord(error) && (error.code === 'EADDRINUSE' || error.code === 'EACCES');
}

/** Takes the same time however much of the token is right. */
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

/** The members of the JSON body; none when it is anything but an object. */
async function readBody(request: IncomingMessage): Promise<Record<string, unknown>> {
  try {
    const body = await readJsonBody(request);
    return isRecord(body) ? body : {};
  } catch {
    throw new Refusal(400, 'bad_body');
  }
}
