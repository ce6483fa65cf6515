import type { Translate } from '../../page';
import { previewHostLabel } from './preview-address';

/** The project's own server, which the student starts. */
export interface DevServer {
  isStarting?: true;
  url?: string | undefined;
  /** Why the server did not start. */
  error?: string;
}

export interface StageFacts {
  url: string | undefined;
  hasFailed: boolean;
  /** Whether the page has crashed, hangs or was ended by the app. */
  hasStopped: boolean;
  /** Whether the agent has started a server for the page. */
  hasServer: boolean;
  devServer: DevServer;
  /** Whether `devServer` would run in the sandbox. Undefined until the main process has answered. */
  isDevConfined: boolean | undefined;
  isStaticAsked: boolean;
  /** Whether the folder has a script that starts a server. */
  hasServerScript: boolean;
}

/** What the stage shows instead of a page. */
export interface StageNotice {
  text: string;
  /** Label of the button that starts the project's own server. */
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
