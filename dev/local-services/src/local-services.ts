import { once } from 'node:events';
import type { AddressInfo, Server } from 'node:net';
import { CLOUD_V2_STREAM_PATH } from '@zolt/agent-protocol/cloud-stream';
import { type Accounts, createAccounts } from './accounts';
import { createCloudRecords } from './cloud';
import { connectRoute } from './connect-page';
import { type ContentFeed, createContentFeed } from './content-feed';
import { createServiceServer, type Fate, type ReceivedRequest } from './http';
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
  /** Where people sign in. */
  signInUrl: string;
  /** The page from which people use the agent in an ordinary browser. */
  officeUrl: string;
  /** The domain under which published sites live. */
  appsHost: string;
  /** The newcomer's sign-in token. */
  token: string;
  accounts: Accounts;
  platform: Platform;
  /** Puts a new curriculum into the content feed. */
  deliverContent: ContentFeed['deliver'];
  /** Adds the model's next replies. With none left, the model answers by a few simple rules. */
  script(...replies: ModelReply[]): void;
  /** Everything that was asked of the services, in order. */
  requests: ReceivedRequest[];
  /** The bodies of the requests to the model, in order. */
  modelRequests(): ModelRequest[];
  /** Decides from now on what happens to each request on its way; a `Refusal` that it throws is the answer. */
  disturb(fateOf: (request: ReceivedRequest) => Fate | undefined): void;
  close(): Promise<void>;
}

export interface LocalServicesOptions {
  /** A free one unless named, or when somebody else has it. */
  port?: number;
  /** Streams text word by word, as fast as a person reads. */
  isAtReadingSpeed?: boolean;
  /** Keeps everything in this folder from one run to the next. */
  folder?: string;
  /** Gives the newcomer a project of this name, unless there is one. */
  firstProject?: string;
  /** Publishes the skills in this folder, too. */
  skillsDir?: string;
  /** Takes whoever comes with an unknown token for the newcomer: the app may remember one of other services. */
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
