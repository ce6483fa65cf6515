import { once } from 'node:events';
import type { AddressInfo, Server } from 'node:net';
import { CLOUD_V2_STREAM_PATH } from '@zolt/agent-protocol/cloud-stream';
import { type Accounts, createAccounts } from './accounts';
import { createCloudRecords } from './cloud';
import { connectRoute } from './connect-page';
import { type ContentFeed, createContentFeed } from './content-feed';
import { createServiceServer, type NetworkFault, type ReceivedRequest } from './http';
import { createLearningService } from './learning';
import { createMemory } from './memory';
import { createModelRoute } from './model';
import type { ModelReply, ModelRequest } from './model-reply';
import { OFFICE_PATH, officeRoutes } from './office-page';
import { createPlatform, type Platform } from './platform/platform';
import { readSkills } from './platform/skill-files';
import { portalRoute } from './portal-page';

/** Stands in for the agent cloud service and the web platform, at a loopback address. */
export interface LocalServices {
  cloudUrl: string;
  webUrl: string;
  /** URL of the sign-in page. */
  signInUrl: string;
  /** URL of the page that lets the student use the agent in an ordinary browser. */
  officeUrl: string;
  /** The domain under which published sites live. */
  appsHost: string;
  /** The newcomer's sign-in token. */
  token: string;
  accounts: Accounts;
  platform: Platform;
  /** Puts a new curriculum into the content feed. */
  deliverContent: ContentFeed['deliver'];
  /** Queues the model's next replies. Once the queue is empty, the practice agent answers. */
  script(...replies: ModelReply[]): void;
  /** All requests to the services, in order. */
  requests: ReceivedRequest[];
  /** The bodies of the requests to the model, in order. */
  modelRequests(): ModelRequest[];
  /** Simulates network faults from now on. If `fateOf` throws a `Refusal`, the service responds with it. */
  disturb(fateOf: (request: ReceivedRequest) => NetworkFault | undefined): void;
  close(): Promise<void>;
}

export interface LocalServicesOptions {
  /** By default, or if this port is in use, the services take a free one. */
  port?: number;
  /** Whether text is streamed word by word, at reading speed. */
  isAtReadingSpeed?: boolean;
  /** Stores all data in this folder for the next run. By default, the data is kept only in memory. */
  folder?: string;
  /** Creates a project of this name if the newcomer has no project yet. */
  firstProject?: string;
  /** Adds the skills in this folder to the skill library. */
  skillsDir?: string;
  /** Whether to accept any unknown token as the newcomer's. The app may have saved a token of other services. */
  takesAnyToken?: boolean;
}

export async function startLocalServices(options: LocalServicesOptions = {}): Promise<LocalServices> {
  const {
    port = 0,
    isAtReadingSpeed = false,
    folder,
    firstProject,
    skillsDir,
    takesAnyToken = false,
  } = options;
  const requests: ReceivedRequest[] = [];
  const replies: ModelReply[] = [];
  const memory = createMemory(folder);
  const accounts = createAccounts(memory);
  const cloud = createCloudRecords(accounts, memory);
  const learning = createLearningService(memory);
  const content = createContentFeed();
  const platform = createPlatform(memory);
  if (firstProject && platform.projectsOf(accounts.newcomer).length === 0) {
    platform.createProject(accounts.newcomer, firstProject);
  }
  if (skillsDir) readSkills(skillsDir).forEach(platform.publishSkill);
  let fateOf: Parameters<LocalServices['disturb']>[0] = () => undefined;

  const server = createServiceServer({
    routes: [
      createModelRoute({
        nextReply: () => replies.shift(),
        isAtReadingSpeed,
        onReply(account, request, reply) {
          cloud.record(account, request, reply);
          learning.noteMessage(account, request);
        },
      }),
      ...cloud.routes,
      ...learning.routes,
      ...content.routes,
      ...platform.routes,
      connectRoute(accounts),
      portalRoute,
      ...officeRoutes,
    ],
    accountOf: (token) => accounts.byToken(token) ?? (takesAnyToken && token ? accounts.newcomer : undefined),
    onRequest(request) {
      requests.push(request);
      return fateOf(request);
    },
  });
  await listen(server, port).catch(() => listen(server, 0));
  const { port: openPort } = server.address() as AddressInfo;
  const url = `http://127.0.0.1:${openPort}`;

  return {
    cloudUrl: url,
    webUrl: url,
    signInUrl: `${url}/extension/connect`,
    officeUrl: url + OFFICE_PATH,
    appsHost: `localhost:${openPort}`,
    token: accounts.newcomer.tokens[0] as string,
    accounts,
    platform,
    deliverContent: content.deliver,
    script: (...next) => void replies.push(...next),
    requests,
    modelRequests: () =>
      requests.filter(({ path }) => path === CLOUD_V2_STREAM_PATH).map(({ body }) => body as ModelRequest),
    disturb(decide) {
      fateOf = decide;
    },
    async close() {
      const closed = once(server, 'close');
      server.close();
      server.closeAllConnections();
      await closed;
      memory.flush();
    },
  };
}

async function listen(server: Server, port: number): Promise<void> {
  server.listen(port, '127.0.0.1');
  await once(server, 'listening');
}
