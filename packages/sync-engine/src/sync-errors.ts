import { failureOf } from '@zolt/agent-protocol/failures';
import { QarnApiError } from './platform/platform-client';
import type { SyncError } from './platform/platform-records';
import { UndeliverableError } from './project-job';

const TOO_MANY_REQUESTS = 429;

/** Whether a retry may help, because the platform is only unreachable, failing or busy. */
export function isTemporary(error: unknown): boolean {
  if (!(error instanceof QarnApiError) || error instanceof UndeliverableError) return false;
  const { failure, status } = error;
  return failure.code === 'unreachable' || status === TOO_MANY_REQUESTS || status >= 500;
}

export function toSyncError(error: unknown): SyncError {
  const failure = failureOf(error);
  return { ...describe(error), ...(failure && { failure }) };
}

function describe(error: unknown): SyncError {
  if (error instanceof QarnApiError) {
    const code = codeOf(error.body);
    return { message: error.message, status: error.status, ...(code === undefined ? {} : { code }) };
  }
  if (error instanceof Error) return { message: error.message };
  return { message: typeof error === 'string' ? error : toText(error) };
}

export function logSyncError(projectId: string, error: unknown): void {
  const body = error instanceof QarnApiError ? { body: error.body } : {};
  console.error('[zolt-sync] sync error', { projectId, ...toSyncError(error), ...body });
}

/** The platform sends its error code as `error.code` or as `code`. */
function codeOf(body: unknown): string | undefined {
  const { error, code } = (body ?? {}) as { error?: { code?: unknown } | null; code?: unknown };
  return [error?.code, code].find((value) => typeof value === 'string');
}

function toText(value: unknown): string {
  try {
    return JSON.stringify(value) ?? String(value);
  } catch {
    return String(value);
  }
}
