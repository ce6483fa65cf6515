import type { Translate } from '../../page';
import { previewHostLabel } from './preview-address';

export interface StageFacts {
  url: string | undefined;
  hasFailed: boolean;
  /** The page was there, and has ended or gives no answer. */
  hasStopped: boolean;
  /** The address is that of the project's own server. */
  isDevServer: boolean;
  hasServer: boolean;
  isDevStarting: boolean;
  /** Whether that server runs in the sandbox; unknown until the answer has come. */
  isDevConfined: boolean | undefined;
  devError: string | undefined;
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
  if (facts.url !== undefined) {
    if (!facts.hasFailed) return undefined;
    if (facts.hasStopped) return { text: t('preview.stopped') };
    const text = t('preview.connectFailed', { host: previewHostLabel(facts.url) });
    return facts.isDevServer ? { text, start: t('preview.devRestart') } : { text };
  }
  if (facts.hasServer) return { text: t('preview.findingUrl') };
  if (facts.isDevStarting) return { text: t('preview.devStarting') };
  if (facts.devError !== undefined) return { text: facts.devError, start: t('preview.devRestart') };
  if (facts.isStaticAsked) return { text: t('preview.staticPreparing') };
  if (!facts.hasServerScript) return { text: t('preview.preparing') };
  return { text: t('preview.noStaticPage').replace('<br />', '\n'), start: t('preview.devStart') };
}
