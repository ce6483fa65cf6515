import { failureError, failureOf } from '@zolt/agent-protocol/failures';
import { isRecord } from '@zolt/agent-protocol/records';
import {
  describeError,
  errorString,
  isFilterPage,
  QarnApiError,
} from '@zolt/sync-engine/platform/platform-client';
import { callService, type ServiceAccess } from '../service-client';
import type { DeployFileEntry } from './manifest';

export interface DirectPublishOptions extends ServiceAccess {
  projectId: string;
  files: readonly DeployFileEntry[];
  blobs: ReadonlyMap<string, Uint8Array>;
  /** The subdomain that the student wants for the site. */
  subdomain?: string;
  /** Cancels the publish, unless the commit request has been sent already. */
  signal?: AbortSignal;
  /** Called right before the commit request, which cannot be undone. Throws to cancel the publish. */
  assertStillWanted?(): void;
  onUploadProgress?(uploaded: number, total: number): void;
}

export interface DeployCommitResponse {
  url: string;
  /** The subdomain that the site got. */
  shortShareId: string;
  deploy: { revision: number; sizeBytes: number; fileCount: number; deployedAt: string };
}

interface DeployUploadSlot {
  sha256: string;
  /** Accepts one upload, without a token. */
  signedUrl: string;
}

/** Thrown if the platform lost uploaded contents before the commit. */
export class BlobsMissingError extends Error {
  override readonly name = 'BlobsMissingError';

  constructor(readonly missing: unknown) {
    super('blobs_missing');
  }
}

export const UPLOAD_CONCURRENCY = 5;

/** Publishes a site: sends the list of files, uploads the contents that the platform lacks, and commits. */
export async function publishDirectToQarn(options: DirectPublishOptions): Promise<DeployCommitResponse> {
  try {
    return await publishOnce(options);
  } catch (error) {
    if (!(error instanceof BlobsMissingError)) throw error;
    return publishOnce(options);
  }
}

async function publishOnce(options: DirectPublishOptions): Promise<DeployCommitResponse> {
  const { files } = options;
  const subdomain = options.subdomain?.trim();
  const { uploads } = await callDeploy<{ uploads: DeployUploadSlot[] }>(options, 'begin', { files });
  await uploadBlobs(uploads, options);
  options.assertStillWanted?.();
  const { signal: _, ...committing } = options; // without `signal`: an aborted commit might still put the site online
  return callDeploy(committing, 'commit', { files, ...(subdomain && { subdomain }) });
}

async function uploadBlobs(
  slots: readonly DeployUploadSlot[],
  { blobs, fetchImpl = fetch, signal, onUploadProgress }: DirectPublishOptions,
): Promise<void> {
  const send: typeof fetch = (url, init) => fetchImpl(url, { ...init, ...(signal && { signal }) });
  let uploaded = 0;
  onUploadProgress?.(uploaded, slots.length);
  for (let start = 0; start < slots.length; start += UPLOAD_CONCURRENCY) {
    const batch = slots.slice(start, start + UPLOAD_CONCURRENCY);
    await Promise.all(
      batch.map(async ({ sha256, signedUrl }) => {
        const bytes = blobs.get(sha256);
        if (!bytes) throw new Error(`blob_bytes_missing: ${sha256}`);
        await uploadBlobToSignedUrl(signedUrl, bytes, send);
        uploaded += 1;
        onUploadProgress?.(uploaded, slots.length);
      }),
    );
  }
}

async function uploadBlobToSignedUrl(url: string, bytes: Uint8Array, fetchImpl: typeof fetch): Promise<void> {
  const response = await fetchImpl(url, {
    method: 'PUT',
    headers: { 'Content-Type': 'application/octet-stream', 'Cache-Control': 'max-age=3600' },
    body: bytes as Uint8Array<ArrayBuffer>,
  }).catch((error) => {
    throw unreachable('blob_upload_unreachable', error);
  });
  const answer = await response.text().catch(() => '');
  // A school's web filter may block the storage but not the platform. An empty response does not come from the filter,
  // even if its type is HTML.
  if (answer && isFilterPage(response)) throw failureError('blob_upload_filtered', 'unreachable');
  const isStored = response.ok || response.status === 409 || /exist|duplicate/i.test(answer);
  if (!isStored) throw failureError(`blob_upload_failed: http_${response.status}`, 'serviceTrouble');
}

async function callDeploy<T>(options: DirectPublishOptions, step: string, body: object): Promise<T> {
  const { projectId, signal } = options;
  const path = `/api/zolt-agent/projects/${encodeURIComponent(projectId)}/deploy/${step}`;
  const response = await callService(options, path, {
    method: 'POST',
    body,
    ...(signal && { signal }),
  }).catch((error) => {
    throw unreachable('network_unreachable', error);
  });
  if (response.ok) return response.json() as Promise<T>;
  const refusal: unknown = await response.json().catch(() => undefined);
  const missing = isRecord(refusal) ? refusal.missing : undefined;
  if (response.status === 409 && missing !== undefined) throw new BlobsMissingError(missing);
  throw new QarnApiError(errorString(refusal, response.status), response.status, refusal);
}

/** Keeps the failure of `cause`, if any: the request may have failed only because the publish was cancelled. */
function unreachable(problem: string, cause: unknown): Error {
  const failure = failureOf(cause) ?? { code: 'unreachable' };
  return failureError(`${problem}: ${describeError(cause)}`, failure, { cause });
}
