import type { Translate } from '../../page';
import { previewHostLabel } from './preview-address';

/** The project's own server, which the student starts. */
export interface DevServer {
  isStarting?: true;
  url?: string | undefined;
  /** Why it did not start. */
  error?: string;
}

export interface StageFacts {
  url: string | undefined;
  hasFailed: boolean;
  /** The page was there, and has ended or gives no answer. */
  hasStopped: boolean;
  /** The agent has started a server for the page. */
  hasServer: boolean;
  devServer: DevServer;
  /** Whether that server runs in the sandbox; unknown until the answer has come. */
  isDevConfined: boolean | undefined;
  isStaticAsked: boolean;
  /** The folder says how to start a server of its own. */
  hasServerScript: boolean;
}

/** What stands on the stage in place of a page. */
export interface StageNotice {
  text: string;
  /** The button that starts the project's own server. */
  start?: string;
}

export function chooseStageNotice(t: Translate, facts: StageFacts): StageNotice | undefined {
  const { url, devServer } = facts;
  if (url !== undefined) {
    if (!facts.hasFailed) return undefined;
    if (facts.hasStopped) return { text: t('preview.stopped') };
    const text = t('preview.connectFailed', { host: previewHostLabel(url) });
    return url === devServer.url ? { text, start: t('preview.devRestart') } : { text };
  }
  if (facts.hasServer) return { text: t('preview.findingUrl') };
  if (devServer.isStarting) return { text: t('preview.devStarting') };
  if (devServer.error !== undefined) return { text: devServer.error, start: t('preview.devRestart') };
  if (facts.isStaticAsked) return { text: t('preview.staticPreparing') };
  if (!facts.hasServerScript) return { text: t('preview.preparing') };
  return { text: t('preview.noStaticPage').replace('<br />', '\n'), start: t('preview.devStart') };
}
