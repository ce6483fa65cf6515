import type { Failure, SimpleCode } from '@zolt/agent-protocol/failures';
import { readRecordList } from './json-stream';
import type {
  FileVersionRecord,
  NewRemoteProject,
  NewVersion,
  ProjectKeyRecord,
  RemoteFile,
  RemoteFileInput,
  RemoteProject,
  RotatedProjectKey,
  VersionQuery,
  VersionRestoreResponse,
} from './platform-records';

export interface QarnApiClientOptions {
  baseUrl: string;
  token: string;
  /** Sends the requests, `fetch` by default. A replacement can add an abort signal or a timeout. */
  fetchImpl?: typeof fetch;
}

/** Bytes that are read while they are sent. */
export interface StreamedBytes {
  sizeBytes: number;
  pieces: AsyncIterable<Uint8Array>;
}

/** Thrown if the platform refuses a request or sends no valid response. */
export class QarnApiError extends Error {
  override readonly name = 'QarnApiError';
  readonly failure: Failure;

  constructor(
    message: string,
    /** HTTP status. 0 for network errors and for successful responses without the expected JSON. */
    readonly status: number,
    /** The response's JSON, null if it had none. */
    readonly body?: unknown,
  ) {
    super(message);
    const isFromFilter = body === null && mayBeFromFilter(status);
    this.failure = { code: isFromFilter ? 'unreachable' : (REFUSALS.get(status) ?? 'serviceTrouble') };
  }
}

/**
 * Whether a response without JSON may come from a school's web filter. The services' own gateways also send responses
 * without JSON, but only with status 401, 413 or 5xx.
 */
function mayBeFromFilter(status: number): boolean {
  return status < 500 && ![401, 413].includes(status);
}

/** Whether a school's web filter has sent its own page instead of the service's response. */
export function isFilterPage({ status, headers }: Response): boolean {
  const isPage = headers.get('Content-Type')?.startsWith('text/html') ?? false;
  return isPage && mayBeFromFilter(status);
}

/** Whether the platform refuses this particular file, for example because it is too large. Other files may pass. */
export function isContentRefused(error: unknown): boolean {
  if (!(error instanceof QarnApiError) || error.failure.code === 'unreachable') return false;
  return [400, 413, 415, 422].includes(error.status);
}

const REFUSALS: ReadonlyMap<number, SimpleCode> = new Map([
  [0, 'unreachable'],
  [401, 'signInAgain'],
  [404, 'cloudCopyGone'],
]);
const PROJECTS = '/api/zolt-agent/projects';
const MAX_ERROR_JSON_LENGTH = 300;
/** Without these options, Node keeps the whole body in memory in case the request must be repeated. */
const SENT_ONCE = { duplex: 'half', redirect: 'error', window: null } as const;

export function createQarnApiClient(options: QarnApiClientOptions): QarnApiClient {
  return new QarnApiClient(options);
}

/** Client of the platform's project API for one signed-in account, without retries or a timeout. */
export class QarnApiClient {
  readonly #baseUrl: string;
  readonly #token: string;
  readonly #fetch: typeof fetch;

  constructor({ baseUrl, token, fetchImpl }: QarnApiClientOptions) {
    this.#baseUrl = baseUrl.replace(/\/+$/, '');
    this.#token = token;
    this.#fetch = fetchImpl ?? fetch;
  }

  /** Returns a client whose requests are aborted by the signal. */
  until(signal: AbortSignal): QarnApiClient {
    const fetchImpl: typeof fetch = (url, init) => this.#fetch(url, { ...init, signal });
    return new QarnApiClient({ baseUrl: this.#baseUrl, token: this.#token, fetchImpl });
  }

  async listProjects(): Promise<RemoteProject[]> {
    return (await this.#json<{ projects?: RemoteProject[] }>('GET', PROJECTS)).projects ?? [];
  }

  async getProject(projectId: string): Promise<RemoteProject> {
    return (await this.#json<{ project: RemoteProject }>('GET', projectPath(projectId))).project;
  }

  async createProject(input: NewRemoteProject): Promise<RemoteProject> {
    return (await this.#json<{ project: RemoteProject }>('POST', PROJECTS, input)).project;
  }

  async updateProject(projectId: string, patch: Partial<NewRemoteProject>): Promise<RemoteProject> {
    return (await this.#json<{ project: RemoteProject }>('PATCH', projectPath(projectId), patch)).project;
  }

  async deleteProject(projectId: string): Promise<void> {
    await this.#delete(projectPath(projectId));
  }

  async listFiles(projectId: string): Promise<RemoteFile[]> {
    const { body } = await this.request('GET', projectPath(projectId, '/files'));
    const pieces = body ?? ReadableStream.from([]); // a missing body must fail, not count as an empty list
    return mapNetworkErrors(readRecordList<RemoteFile>(pieces, 'files'));
  }

  async upsertFile(projectId: string, input: RemoteFileInput): Promise<RemoteFile> {
    return (await this.#json<{ file: RemoteFile }>('PUT', projectPath(projectId, '/files'), input)).file;
  }

  async deleteFile(projectId: string, path: string): Promise<void> {
    await this.#delete(projectPath(projectId, '/files'), { path });
  }

  async listVersions(projectId: string, query: VersionQuery = {}): Promise<FileVersionRecord[]> {
    const parameters = new URLSearchParams();
    if (query.limit !== undefined) parameters.set('limit', String(query.limit));
    if (query.beforeCreatedAt !== undefined) parameters.set('beforeCreatedAt', query.beforeCreatedAt);
    if (query.sourceTurnId !== undefined) parameters.set('sourceTurnId', query.sourceTurnId);
    const path = projectPath(projectId, `/versions${parameters.size > 0 ? `?${parameters}` : ''}`);
    return (await this.#json<{ versions?: FileVersionRecord[] }>('GET', path)).versions ?? [];
  }

  async createVersion(projectId: string, input: NewVersion): Promise<FileVersionRecord> {
    const path = projectPath(projectId, '/versions');
    return (await this.#json<{ version: FileVersionRecord }>('POST', path, input)).version;
  }

  restoreVersion(
    projectId: string,
    versionId: string,
    options: { label?: string },
  ): Promise<VersionRestoreResponse> {
    const path = projectPath(projectId, `/versions/${encodeURIComponent(versionId)}/restore`);
    return this.#json('POST', path, options);
  }

  async listProjectKeys(projectId: string): Promise<ProjectKeyRecord[]> {
    const answer = await this.#json<{ keys?: ProjectKeyRecord[] }>('GET', projectPath(projectId, '/keys'));
    return answer.keys ?? [];
  }

  /** Revokes the key that was active before. */
  rotateProjectKey(projectId: string): Promise<RotatedProjectKey> {
    return this.#json('POST', projectPath(projectId, '/keys'));
  }

  /** The same path of a project always gets the same storage key. */
  async uploadBlob(
    projectId: string,
    path: string,
    bytes: Uint8Array | StreamedBytes,
    mimeType?: string,
  ): Promise<{ storageObjectPath: string }> {
    const isStreamed = 'pieces' in bytes;
    const response = await this.#send(
      projectPath(projectId, `/files/blob?path=${encodeURIComponent(path)}`),
      {
        method: 'POST',
        headers: {
          'Content-Type': mimeType || 'application/octet-stream',
          ...(isStreamed && { 'Content-Length': String(bytes.sizeBytes) }),
        },
        ...(isStreamed
          ? { body: ReadableStream.from(bytes.pieces), ...SENT_ONCE }
          : { body: bytes as Uint8Array<ArrayBuffer> }),
      },
    );
    if (!response.ok) throw await refusal(response);
    return (await mapNetworkErrors(response.json())) as { storageObjectPath: string };
  }

  /** Streams the bytes of a file. Throws if a web filter's HTML page arrives instead of the expected type of file. */
  async downloadBlob(
    projectId: string,
    storageObjectPath: string,
    mimeType = 'text/html',
  ): Promise<AsyncIterable<Uint8Array>> {
    const query = `?storageObjectPath=${encodeURIComponent(storageObjectPath)}`;
    const response = await this.#send(projectPath(projectId, `/files/blob${query}`), { method: 'GET' });
    const isExpectedType = !isFilterPage(response) || mimeType.startsWith('text/html');
    if (response.ok && isExpectedType) return streamBody(response);
    await response.text().catch(() => ''); // `fetchImpl` may keep an abort listener until the response is read
    throw new QarnApiError(`http_${response.status}`, response.status);
  }

  /** Sends a JSON request and returns the response. Throws if the platform refuses the request. */
  async request(method: string, path: string, body?: unknown): Promise<Response> {
    const response = await this.#send(path, {
      method,
      headers: {
        Accept: 'application/json',
        ...(body === undefined ? {} : { 'Content-Type': 'application/json' }),
      },
      ...(body === undefined ? {} : { body: JSON.stringify(body) }),
    });
    if (!response.ok) throw await refusal(response);
    return response;
  }

  async #json<T>(method: string, path: string, body?: unknown): Promise<T> {
    const response = await this.request(method, path, body);
    return (await mapNetworkErrors(response.json())) as T;
  }

  /** Accepts an empty response, unlike `#json`. */
  async #delete(path: string, body?: unknown): Promise<void> {
    const response = await this.request('DELETE', path, body);
    await mapNetworkErrors(response.text().then((answer) => answer && JSON.parse(answer)));
  }

  #send(path: string, init: RequestInit & { headers?: Record<string, string> }): Promise<Response> {
    const headers = { Authorization: `Bearer ${this.#token}`, ...init.headers };
    return mapNetworkErrors(this.#fetch(this.#baseUrl + path, { ...init, headers }));
  }
}

/**
 * Throws the same "unreachable" error for a broken connection and for a response that is not JSON, such as a web
 * filter's page.
 */
async function mapNetworkErrors<T>(answer: Promise<T>): Promise<T> {
  try {
    return await answer;
  } catch (error) {
    throw unreachable(error);
  }
}

async function* streamBody({ body }: Response): AsyncGenerator<Uint8Array> {
  try {
    if (body) yield* body;
  } catch (error) {
    throw unreachable(error);
  }
}

function unreachable(error: unknown): QarnApiError {
  return new QarnApiError(`network_unreachable: ${describeError(error)}`, 0);
}

function projectPath(projectId: string, rest = ''): string {
  return `${PROJECTS}/${encodeURIComponent(projectId)}${rest}`;
}

async function refusal(response: Response): Promise<QarnApiError> {
  const body: unknown = await response.json().catch(() => null); // not JSON, for example a gateway's HTML page
  return new QarnApiError(errorString(body, response.status), response.status, body);
}

/** Returns the error message of a refused request. The platform sends `error` as a string or as an object. */
export function errorString(body: unknown, status: number): string {
  const fallback = `http_${status}`;
  const error = (body as { error?: unknown } | null | undefined)?.error;
  if (typeof error === 'string') return error || fallback;
  if (typeof error !== 'object' || error === null) return fallback;
  const { message } = error as { message?: unknown };
  if (typeof message === 'string' && message !== '') return `${fallback}: ${message}`;
  const json = JSON.stringify(error).slice(0, MAX_ERROR_JSON_LENGTH);
  return `${fallback}: ${json.replace(/[\ud800-\udbff]$/, '')}`; // the cut must not leave half an emoji
}

/** Describes an error and its cause in one line, with their codes. */
export function describeError(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const cause = error.cause instanceof Error ? ` \u2014 ${withCode(error.cause)}` : '';
  return withCode(error) + cause;
}

function withCode(error: Error): string {
  const { code } = error as { code?: unknown };
  return code ? `${error.message} (${code})` : error.message;
}
