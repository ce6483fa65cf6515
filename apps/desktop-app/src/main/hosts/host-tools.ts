import { pathToFileURL } from 'node:url';
import type { AgentHost } from '@zolt/agent-runtime/host/agent-host';
import type { McpServers } from '@zolt/agent-runtime/mcp/start';
import { detectDevCommand, serversOf } from '@zolt/agent-runtime/preview/dev-preview';
import { portsOf } from '@zolt/agent-runtime/preview/project-ports';
import { isServedByProject } from '@zolt/agent-runtime/preview/project-server';
import { ensureStaticPreview } from '@zolt/agent-runtime/preview/static-preview';
import type { SendToRenderer } from '@zolt/agent-runtime/protocol';
import { recordPreviewedEntry } from '@zolt/agent-runtime/publish/deploy-root';
import { createSerialChain } from '@zolt/agent-runtime/serial-chain';
import type { SyncHost } from '@zolt/agent-runtime/sync/sync-host';
import { createDesktopToolHost } from '@zolt/agent-runtime/tools/desktop-tool-host';
import type { PlatformBridge } from '@zolt/agent-runtime/tools/platform/platform-bridge';
import { createSeenFiles, type SeenFiles } from '@zolt/agent-runtime/tools/portable/seen-files';
import type { PreviewToolsOptions } from '@zolt/agent-runtime/tools/registrations/preview';
import type { QuestionToolsOptions } from '@zolt/agent-runtime/tools/registrations/questions';
import { runDesktopSubAgent } from '@zolt/agent-runtime/tools/sub-agent';
import type { CatalogToolHost } from '@zolt/agent-runtime/tools/types';
import type { ModelProvider } from '@zolt/runner-core/engine-types';
import { routeSubAgent, type TierConfig } from '@zolt/runner-core/model-tiers';
import type { CardBrokers } from '../cards/card-brokers';
import { isLoopbackUrl } from '../preview/loopback-url';
import type { PreviewView } from '../preview/preview-view';

const PREVIEW_NOT_IN_FRONT =
  '미리보기는 지금 화면에 열려 있는 대화의 것입니다. 이 대화는 화면에 없어 미리보기를 조작하거나 볼 수 없습니다. ' +
  '미리보기가 필요한 작업은 학생이 이 대화를 다시 열었을 때 하세요.';

const SERVER_IS_OFF =
  '이 프로젝트의 index.html은 개발 서버에서만 제대로 보입니다. terminal_run(background)으로 서버를 켠 다음 다시 여세요.';

/** The conversation whose agent gets the tools. */
export interface HostedConversation {
  conversationId: string;
  workspaceRoot: string;
  /** Also used by the agent's sub-agents. */
  provider: ModelProvider;
  /** Only a conversation on screen may show something in the window. */
  isInFront(): boolean;
  /** Call this only from a running tool: the host is created after its tools. */
  getHost(): AgentHost;
}

export type HostToolsFactory = (conversation: HostedConversation) => CatalogToolHost;

export interface HostToolsServices {
  userDataDir: string;
  brokers: CardBrokers;
  tiers: TierConfig;
  mcp: McpServers;
  sync: SyncHost;
  preview: PreviewView;
  sendToRenderer: SendToRenderer;
  /** Without a window, the agent gets no preview tools and cannot ask the student questions. */
  hasWindow: boolean;
}

export function createHostToolsFactory(services: HostToolsServices): HostToolsFactory {
  const { userDataDir, brokers, tiers, mcp, sync, preview, sendToRenderer, hasWindow } = services;
  /**
   * Records of the files that each agent has read, by conversation and folder. They outlive the host, because a
   * conversation gets a new host when the student returns to its project.
   */
  const seenFiles = new Map<string, SeenFiles>();
  return (conversation) => {
    const { conversationId, workspaceRoot, provider, isInFront } = conversation;
    const key = `${conversationId} ${workspaceRoot}`;
    const seen = seenFiles.get(key) ?? createSeenFiles(workspaceRoot);
    seenFiles.set(key, seen);
    const ownFolder = { workspaceRoot, userDataDir };
    /** Loads the URL in the preview and tells the page to show it. */
    const openWork = (url: string) => {
      // Must be the URL that the page will request, or the preview would load twice.
      preview.openWork(url.replace('//0.0.0.0', '//127.0.0.1'));
      sendToRenderer('PREVIEW_OPEN', { url });
    };
    const bridges = previewBridges(conversation, preview, openWork);
    const { readPreviewConsole } = bridges;
    const toolHost = createDesktopToolHost({
      ...ownFolder,
      seen,
      agentLauncher: (request) =>
        runDesktopSubAgent(request, {
          ...routeSubAgent(request.subagent_type, tiers, tiers.frontier),
          workspaceRoot,
          provider,
          // No `seen`: the sub-agent has not read the files that the agent has.
          toolHost: createDesktopToolHost({ ...ownFolder, readPreviewConsole }),
          approvalGateway: conversation.getHost().createSubAgentApprovalGateway(),
        }),
      platform: platformBridge(sync),
      revealInPreview(path) {
        if (isInFront()) openWork(pathToFileURL(path).href);
      },
      ...(hasWindow && {
        ...bridges,
        ...questionBridges(conversation, brokers),
      }),
      mcpTools: mcp.mcpTools(),
    });
    return toolHost;
  };
}

function platformBridge(sync: SyncHost): PlatformBridge {
  return {
    status: sync.agentPlatformStatus,
    connect: sync.agentPlatformConnect,
    deploy: sync.agentPlatformDeploy,
    generateImage: sync.agentGenerateImage,
    startAvatarVideo: sync.agentStartAvatarVideo,
    pollAvatarVideo: sync.agentPollAvatarVideo,
    handoffAvatarVideo: sync.agentHandoffAvatarVideo,
    clearAvatarVideo: sync.agentClearAvatarVideo,
  };
}

/** There is only one preview, so only the conversation on screen can use it. Others can still read its console. */
function previewBridges(
  { workspaceRoot, isInFront }: HostedConversation,
  preview: PreviewView,
  openWork: (url: string) => void,
): Required<Omit<PreviewToolsOptions, 'workspaceRoot'>> {
  const refusal = { ok: false, reason: PREVIEW_NOT_IN_FRONT } as const;
  return {
    async openPreviewPath(path) {
      const server = await ensureStaticPreview(workspaceRoot);
      const isStartPage = path === 'index.html';
      // Without its own server, the start page of a Vite project stays blank, and other start pages may lack their data.
      const isVite = isStartPage && (await detectDevCommand(workspaceRoot))?.isVite;
      const [ownServer] = serversOf(workspaceRoot);
      const isServed = isVite || (isStartPage && ownServer?.includes(`:${portsOf(workspaceRoot).dev}`));
      if (!isInFront() || !server) return refusal;
      if (isVite && !ownServer) return { ok: false, reason: SERVER_IS_OFF };
      void recordPreviewedEntry(workspaceRoot, path); // tells a later publish which site is meant
      const fileUrl = server.url + path.split('/').map(encodeURIComponent).join('/');
      openWork((isServed && ownServer) || fileUrl);
      return { ok: true };
    },
    async openWebPage(url, signal) {
      const isOwnServer = isLoopbackUrl(url) && (await isServedByProject(url, workspaceRoot));
      signal.throwIfAborted();
      if (!isInFront()) return refusal;
      if (!isOwnServer) return preview.showWebPage(url, signal);
      const page = new URL(url);
      const devServer = serversOf(workspaceRoot).find((server) => new URL(server).port === page.port);
      // Use the host name that the dev server has printed, because the page knows the server by that name.
      if (devServer) page.hostname = new URL(devServer).hostname;
      openWork(page.href);
      return { ok: true };
    },
    interactWithPreview: async (action, signal) =>
      isInFront() ? preview.interactWithPreview(action, signal) : refusal,
    capturePreview: async (signal) => (isInFront() ? preview.capturePreview(signal) : refusal),
    async readPreviewConsole(signal) {
      const snapshot = await preview.readPreviewConsole(signal);
      return isInFront() ? snapshot : { ...snapshot, note: PREVIEW_NOT_IN_FRONT };
    },
  };
}

/** Shows one card at a time, because a reloaded page can restore only one from the conversation's record. */
function questionBridges(
  { conversationId, getHost }: HostedConversation,
  brokers: CardBrokers,
): Required<QuestionToolsOptions> {
  const cards = createSerialChain();
  return {
    askChoice: (question, signal) =>
      cards.run(async () => {
        const request = { ...question, conversationId };
        if (!signal.aborted) getHost().beginQuestion(request);
        const decision = await brokers.askChoiceViaRenderer(request, signal);
        getHost().completeQuestion(decision);
        return decision;
      }),
    fillBlanks: (worksheet, signal) =>
      cards.run(() => brokers.fillBlanksViaRenderer({ ...worksheet, conversationId }, signal)),
  };
}
