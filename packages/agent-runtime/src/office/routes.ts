import { errorMessageOf } from '@zolt/agent-protocol/errors';
import type { AgentHost } from '../host/agent-host';
import { Refusal } from './http';

/** Actions that a paired page can request. The same functions serve the window. Their results are sent back as JSON. */
export interface OfficeServices {
  /** Returns the current agent, if there is one. */
  getHost(): Pick<AgentHost, 'isBusy' | 'cancelTurn' | 'runUserTurn'> | null;
  /** Switches to another folder if the open one is reserved for missions, which run only in the window. */
  enterFreeWorkspace?(): Promise<void>;
  listFiles(path: string): unknown;
  readFile(path: string): unknown;
  ensurePreview(): unknown;
  listConversations(): unknown;
  switchConversation(clientId: string): unknown;
  newConversation(): unknown;
  getUsage(): unknown;
  listProjects(): unknown;
  switchProject(projectId: string): unknown;
  createProject(name: string): unknown;
  deploy(request?: DeployRequest): unknown;
  getDeployState(): unknown;
  getSnapshot(): unknown;
  getSkills(): unknown;
  installSkill(name: string): unknown;
  removeSkill(name: string): unknown;
  restoreVersion(versionId: string): unknown;
  /** Returns whether an approval card was waiting for the decision. */
  decideApproval(decision: { toolUseId: string; approved: boolean }): boolean;
  /** Returns a note for the model, which is sent with every turn that a paired page starts. */
  turnContextNote?(): string;
  onWebPrompt?(text: string): void;
}

export interface DeployRequest {
  subdomain?: string;
  outputSubdir?: string;
}

interface OfficeRequest {
  query: URLSearchParams;
  readBody(): Promise<Record<string, unknown>>;
}

type Route = (request: OfficeRequest) => unknown;

const DONE = { ok: true };

/**
 * Returns the routes that need a token, by method and path. A route returns the JSON of its response or throws a
 * `Refusal`.
 */
export function createOfficeRoutes(
  services: OfficeServices,
  publish: (event: object) => void,
): ReadonlyMap<string, Route> {
  const skillAction =
    (act: (name: string) => unknown): Route =>
    async ({ readBody }) => {
      const name = required((await readBody()).name, 'name_required');
      return refuseOnFailure(409, () => act(name));
    };

  async function startChatTurn({ readBody }: OfficeRequest): Promise<unknown> {
    requireIdleHost();
    const { text, student } = await readBody();
    if (textOf(text) === undefined) throw new Refusal(400, 'empty_text');
    const message = text as string;
    const onBehalfOf = textOf(student);
    await refuseOnFailure(409, () => services.enterFreeWorkspace?.());
    const host = requireIdleHost(); // switching the folder may have changed the current agent
    services.onWebPrompt?.(message);
    const contextNote = services.turnContextNote?.();
    host
      .runUserTurn(message, {
        ...(contextNote && { contextNote }),
        ...(onBehalfOf && { onBehalfOf }),
      })
      .catch((error) => publish({ type: 'local_server_error', message: errorMessageOf(error) }));
    return DONE;
  }

  function requireIdleHost() {
    const host = services.getHost();
    if (!host) throw new Refusal(409, 'no_project');
    if (host.isBusy()) throw new Refusal(409, 'busy');
    return host;
  }

  return new Map<string, Route>([
    ['POST /chat', startChatTurn],
    [
      'POST /cancel',
      () => {
        services.getHost()?.cancelTurn();
        return DONE;
      },
    ],
    [
      'POST /approve',
      async ({ readBody }) => {
        const { toolUseId, approved } = await readBody();
        if (typeof toolUseId !== 'string' || typeof approved !== 'boolean') {
          throw new Refusal(400, 'bad_decision');
        }
        return { settled: services.decideApproval({ toolUseId, approved }) };
      },
    ],
    ['GET /history', () => services.getSnapshot()],
    ['GET /files', ({ query }) => refuseOnFailure(400, () => services.listFiles(query.get('path') ?? ''))],
    [
      'GET /file',
      ({ query }) => {
        const path = query.get('path');
        if (!path) throw new Refusal(400, 'path_required');
        return refuseOnFailure(400, () => services.readFile(path));
      },
    ],
    ['GET /usage', async () => (await services.getUsage()) ?? { unavailable: true }],
    ['GET /projects', () => services.listProjects()],
    [
      'POST /projects/new',
      async ({ readBody }) => {
        const name = required((await readBody()).name, 'name_required');
        return refuseOnFailure(409, () => services.createProject(name));
      },
    ],
    [
      'POST /projects/switch',
      async ({ readBody }) => {
        const { projectId } = await readBody();
        if (!isNonEmpty(projectId)) throw new Refusal(400, 'project_id_required');
        await refuseOnFailure(409, () => services.switchProject(projectId));
        return DONE;
      },
    ],
    [
      'POST /restore',
      async ({ readBody }) => {
        const versionId = required((await readBody()).versionId, 'version_required');
        return refuseOnFailure(409, () => services.restoreVersion(versionId));
      },
    ],
    ['GET /skills', () => services.getSkills()],
    ['POST /skills/install', skillAction((name) => services.installSkill(name))],
    ['POST /skills/remove', skillAction((name) => services.removeSkill(name))],
    ['GET /deploy', () => services.getDeployState()],
    [
      'POST /deploy',
      async ({ readBody }) => {
        const body = await readBody();
        const subdomain = textOf(body.subdomain);
        const { outputSubdir } = body;
        const request: DeployRequest = {
          ...(subdomain && { subdomain }),
          ...(typeof outputSubdir === 'string' && { outputSubdir }),
        };
        return refuseOnFailure(409, () =>
          Object.keys(request).length > 0 ? services.deploy(request) : services.deploy(),
        );
      },
    ],
    ['GET /conversations', () => services.listConversations()],
    [
      'POST /conversations/switch',
      async ({ readBody }) => {
        const { clientId } = await readBody();
        if (!isNonEmpty(clientId)) throw new Refusal(400, 'client_id_required');
        await refuseOnFailure(409, () => services.switchConversation(clientId));
        return DONE;
      },
    ],
    [
      'POST /conversations/new',
      async () => {
        await refuseOnFailure(409, async () => {
          await services.enterFreeWorkspace?.();
          await services.newConversation();
        });
        return DONE;
      },
    ],
    [
      'GET /preview',
      () =>
        refuseOnFailure(500, async () => (await services.ensurePreview()) ?? { url: null, hasIndex: false }),
    ],
  ]);
}

/** Returns the trimmed text, or undefined if the value is blank or not a string. */
export function textOf(value: unknown): string | undefined {
  return (typeof value === 'string' && value.trim()) || undefined;
}

function isNonEmpty(value: unknown): value is string {
  return typeof value === 'string' && value !== '';
}

function required(value: unknown, code: string): string {
  const text = textOf(value);
  if (text === undefined) throw new Refusal(400, code);
  return text;
}

/** Rejects the request if `act` fails. The error message becomes the code, because the page shows it as the reason. */
async function refuseOnFailure(status: number, act: () => unknown): Promise<unknown> {
  try {
    return await act();
  } catch (error) {
    throw new Refusal(status, errorMessageOf(error));
  }
}
