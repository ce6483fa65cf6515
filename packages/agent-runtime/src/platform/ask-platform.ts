import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { isRecord } from '@zolt/agent-protocol/records';
import { mt } from '../i18n/main-texts';
import { callService } from '../service-client';
import type { SessionOperation, SyncCore } from '../sync/core';

export interface PlatformQuestion {
  method?: 'GET' | 'POST' | 'PUT';
  path: string;
  body?: unknown;
  /** `server` and `action` name the service and the task in error messages, in Korean. */
  server: string;
  action: string;
  /** Whether the request only reads data. It is then aborted when the session ends, but a write is completed. */
  isRead?: boolean;
  /** How long the connection may be silent. Undefined for slow tasks, such as generating an image. */
  silenceMs?: number;
}

/** Thrown when the platform responds with an error status. */
export class PlatformRefusal extends Error {
  override readonly name = 'PlatformRefusal';

  constructor(
    message: string,
    readonly status: number,
  ) {
    super(message);
  }
}

/**
 * Sends a request to one of the platform's services and returns the JSON object of the response. Error messages are
 * written for the agent or the page.
 */
export async function askPlatform(
  core: SyncCore,
  { token, signal }: SessionOperation,
  { method = 'POST', path, body, server, action, isRead = false, silenceMs }: PlatformQuestion,
): Promise<Record<string, unknown>> {
  const checkSession = () => {
    if (isRead) signal.throwIfAborted();
  };
  signal.throwIfAborted();
  const access = { baseUrl: core.baseUrl, token };
  const response = await callService(access, path, {
    method,
    ...(body !== undefined && { body }),
    ...(isRead && { signal }),
    ...(silenceMs !== undefined && { silenceMs }),
  }).catch((error) => {
    checkSession();
    throw new Error(`${server} 서버에 연결하지 못했어요: ${errorMessageOf(error)}`);
  });
  checkSession();
  if (!response.ok) {
    const refusal: unknown = await response.json().catch(() => undefined);
    checkSession();
    const reason = describeRefusal(refusal) ?? `HTTP ${response.status}`;
    throw new PlatformRefusal(`${action} 실패: ${reason}`, response.status);
  }
  const answer: unknown = await response.json().finally(checkSession);
  return isRecord(answer) ? answer : {};
}

/** Returns the current session. Without one, throws `refusal`, or another message while projects are still loading. */
export function captureSession(core: SyncCore, refusal: string): SessionOperation {
  const session = core.findSessionOperation();
  if (!session) throw new Error(core.isOpening() ? mt('error.projectsLoading') : refusal);
  return session;
}

/** Returns the error message of a response. `error` is either a text or a record with a `message`. */
function describeRefusal(refusal: unknown): string | undefined {
  const error = isRecord(refusal) ? refusal.error : undefined;
  return textOr(isRecord(error) ? error.message : error, '') || undefined;
}

export function textOr<T>(value: unknown, otherwise: T): string | T {
  return typeof value === 'string' && value !== '' ? value : otherwise;
}
