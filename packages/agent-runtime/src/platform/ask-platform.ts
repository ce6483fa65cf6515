import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { isRecord } from '@zolt/agent-protocol/records';
import { mt } from '../i18n/main-texts';
import { callService } from '../service-client';
import type { SessionOperation, SyncCore } from '../sync/core';

export interface PlatformQuestion {
  method?: 'GET' | 'POST' | 'PUT';
  path: string;
  body?: unknown;
  /** Korean, as the failure names them: who was asked, and for what. */
  server: string;
  action: string;
  /** A read ends with the session; a write that was sent is waited for. */
  isRead?: boolean;
  /** For how long the line may neither take nor give anything; a picture is drawn in silence. */
  silenceMs?: number;
}

/** The platform answered, and said no. */
export class PlatformRefusal extends Error {
  override readonly name = 'PlatformRefusal';

  constructor(
    message: string,
    readonly status: number,
  ) {
    super(message);
  }
}

/** Asks one of the platform's services for a record; what goes wrong is told in words for the agent or the page. */
export async function askPlatform(
  core: SyncCore,
  { token, signal }: SessionOperation,
  { method = 'POST', path, body, server, action, isRead = false, silenceMs }: PlatformQuestion,
): Promise<Record<string, unknown>> {
  const check = () => {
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
    check();
    throw new Error(`${server} 서버에 연결하지 못했어요: ${errorMessageOf(error)}`);
  });
  check();
  if (!response.ok) {
    const refusal: unknown = await response.json().catch(() => undefined);
    check();
    const reason = describeRefusal(refusal) ?? `HTTP ${response.status}`;
    throw new PlatformRefusal(`${action} 실패: ${reason}`, response.status);
  }
  const answer: unknown = await response.json().finally(check);
  return isRecord(answer) ? answer : {};
}

/** Tells whoever is not signed in what they cannot do. */
export function captureSession(core: SyncCore, refusal: string): SessionOperation {
  const session = core.findSessionOperation();
  if (!session) throw new Error(core.isOpening() ? mt('error.projectsLoading') : refusal);
  return session;
}

/** The platform answers a text or a record with one. */
function describeRefusal(refusal: unknown): string | undefined {
  const error = isRecord(refusal) ? refusal.error : undefined;
  return textOr(isRecord(error) ? error.message : error, '') || undefined;
}

export function textOr<T>(value: unknown, otherwise: T): string | T {
  return typeof value === 'string' && value !== '' ? value : otherwise;
}
