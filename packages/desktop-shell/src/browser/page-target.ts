import type { DevToolsPipe } from './devtools-pipe';

/** A page in the browser, as something to give commands to. */
export interface PageTarget {
  readonly sessionId: string;
  /** The frame that shows the page. */
  readonly frameId: string;
  ask<Result>(method: string, params?: object): Promise<Result>;
  /** For commands whose only failure is that the page is gone. */
  tell(method: string, params?: object): void;
}

export function createPageTarget(
  devTools: DevToolsPipe,
  { sessionId, frameId }: Pick<PageTarget, 'sessionId' | 'frameId'>,
): PageTarget {
  const target: PageTarget = {
    sessionId,
    frameId,
    ask: (method, params) => devTools.send(method, params, sessionId),
    tell: (method, params) => void target.ask(method, params).catch(() => {}),
  };
  target.tell('Page.enable');
  target.tell('Runtime.enable');
  return target;
}
