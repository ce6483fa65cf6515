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
  /** Sends the requests, `fetch` by default. This is the place to attach an abort signal or a time limit. */
  fetchImpl?: typeof fetch;
}

/** Bytes that are read while they are sent. */
export interface StreamedBytes {
  sizeBytes: number;
  pieces: AsyncIterable<Uint8Array>;
}

/** The platform refused a request, or never answered it. */
export class QarnApiError extends Error {
  override readonly name = 'QarnApiError';
  readonly failure: Failure;

  constructor(
    message: string,
    /** 0 when no answer came. */
    readonly status: number,
    /** The answer's JSON, null when it had none. */
    readonly body?: unknown,
  ) {
    super(message);
    const isOfFilter = body === null && mayBeOfFilter(status);
    this.failure = { code: isOfFilter ? 'unreachable' : (REFUSALS.get(status) ?? 'serviceTrouble') };
  }
}

/**
 * Whether a school's filter has answered, where no JSON came. The services' own gateways send none either, but only to
 * say who is not signed in, what is too large, and that a service is out of order.
 */
function mayBeOfFilter(status: number): boolean {
  return status < 500 && ![401, 413].includes(status);
}

/** Whether a page of a school's filter stands in the place of an answer. */
export function isFilterPage({ status, headers }: Response): boolean {
  const isPage = headers.get('Content-Type')?.startsWith('text/html') ?? false;
  return isPage && mayBeOfFilter(status);
}

/** The platform takes no such file, being too large for it, say. Others may pass. */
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
/** Without these Node keeps all that it has sent, for the case that it must send it again. */
const SENT_ONCE = { duplex: 'half', redirect: 'error', window: null } as const;

export function createQarnApiClient(options: QarnApiClientOptions): QarnApiClient {
  return new QarnApiClient(options);
}

/** Speaks to the platform's project API for one signed-in person. It neither retries nor limits the time. */
export class QarnApiClient {
  readonly #baseUrl: string;
  readonly #token: string;
  readonly #fetch: typeof fetch;

  constructor({ baseUrl, token, fetchImpl }: QarnApiClientOptions) {
    this.#baseUrl = baseUrl.replace(/\/+$/, '');
    this.#token = token;
    this.#fetch = fetchImpl ?? fetch;
  }

  /** The same, for requests that end with the signal. */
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
    const pieces = body ?? ReadableStream.from([]); // which is no list, not even an empty one
    return answered(readRecordList<RemoteFile>(pieces, 'files'));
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
    return (await answered(response.json())) as { storageObjectPath: string };
  }

  /**
   * Gives the bytes piece by piece, as they come in. Refuses a page in the place of a file of another type: a school's
   * filter sends such.
   */
  async downloadBlob(
    projectId: string,
    storageObjectPath: string,
    mimeType = 'text/html',
  ): Promise<AsyncIterable<Uint8Array>> {
    const query = `?storageObjectPath=${encodeURIComponent(storageObjectPath)}`;
    const response = await this.#send(projectPath(projectId, `/files/blob${query}`), { method: 'GET' });
    const isMeant = !isFilterPage(response) || mimeType.startsWith('text/html');
    if (response.ok && isMeant) return answeredPieces(response);
    await response.text().catch(() => ''); // until it is read, the request goes on listening for its end
    throw new QarnApiError(`http_${response.status}`, response.status);
  }

  /** Sends a JSON request and gives its successful answer. */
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
    return (await answered(response.json())) as T;
  }

  /** Its answer may be empty. */
  async #delete(path: string, body?: unknown): Promise<void> {
    const response = await this.request('DELETE', path, body);
    await answered(response.text().then((answer) => answer && JSON.parse(answer)));
  }

  #send(path: string, init: RequestInit & { headers?: Record<string, string> }): Promise<Response> {
    const headers = { Authorization: `Bearer ${this.#token}`, ...init.headers };
    return answered(this.#fetch(this.#baseUrl + path, { ...init, headers }));
  }
}

/**
 * A connection may break off before an answer and in the middle of it, and a school's filter may send something else than
 * JSON in its place: all mean that none came.
 */
async function answered<T>(answer: Promise<T>): Promise<T> {
  try {
    return await answer;
  } catch (error) {
    throw unreachable(error);
  }
}

async function* answeredPieces({ body }: Response): AsyncGenerator<Uint8Array> {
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
  const body: unknown = await response.json().catch(() => null); // a gateway's page, say
  return new QarnApiError(errorString(body, response.status), response.status, body);
}

/** What a refused request says about itself: the platform answers a text or a record. */
export function errorString(body: unknown, status: number): string {
  const fallback = `http_${status}`;
  const error = (body as { error?: unknown } | null | undefined)?.error;
  if (typeof error === 'string') return error || fallback;
  if (typeof error !== 'object' || error === null) return fallback;
  const { message } = error as { message?: unknown };
  if (typeof message === 'string' && message !== '') return `${fallback}: ${message}`;
  const json = JSON.stringify(error).slice(0, MAX_ERROR_JSON_LENGTH);
  return `${fallback}: ${json.replace(/[\ud800-\udbff]$/, '')}`; // no half of an emoji
}

/** A failed send in one line: the message with its code, and the cause behind it. */
export function describeError(error: unknown): string {
  if (!(error instanceof Error)) return String(error);
  const cause = error.cause instanceof Error ? ` \u2014 ${withCode(error.cause)}` : '';
  return withCode(error) + cause;
}

function withCode(error: Error): string {
  const { code } = error as { code?: unknown };
  return code ? `${error.message} (${code})` : error.message;
}
