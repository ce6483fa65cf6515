import type { DevToolsPipe } from './devtools-pipe';

/** A page in the browser that accepts DevTools commands. */
export interface PageTarget {
  readonly sessionId: string;
  /** The frame that shows the page. */
  readonly frameId: string;
  ask<Result>(method: string, params?: object): Promise<Result>;
  /** Sends a command that can only fail because the page is gone. */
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
