import { translate } from '@zolt/agent-runtime/i18n-catalog';
import { vi } from 'vitest';
import type { Bridge } from '../../../window-bridge/bridge';
import markup from '../../index.html?raw';
import { collectElements } from '../elements';
import { markdownLoaded } from '../lazy-markdown';
import type { Make, Page, Verbs } from '../page';

await markdownLoaded;

type Given = { [K in keyof Verbs]?: Partial<Verbs[K]> } & { zolt?: Partial<Bridge> };

/** What the modules' readable state says when a test does not care. */
const CALM_STATE: { [K in keyof Verbs]?: Partial<Verbs[K]> } = {
  session: {
    inflight: false,
    activeClientId: undefined,
    activeStreamId: undefined,
    authGeneration: 0,
    viewGeneration: 0,
    initialHydrationReady: true,
  },
  turn: { currentTurnId: undefined, column: undefined, elapsedText: '', statusLabel: '' },
  tools: { activeWorkGroup: undefined },
  composer: { queuedMessageId: undefined, queuedBubble: undefined, isReadyToSend: true },
};

/**
 * The real markup in the browser's document, English texts, and a stand-in for the bridge and for every module.
 * Members that a test does not give are mocks; the bridge's answer with nothing.
 */
export function createTestPage(given: Given = {}): Page {
  document.body.innerHTML = new DOMParser().parseFromString(markup, 'text/html').body.innerHTML;
  const module = <K extends keyof Verbs>(name: K) =>
    standIn({ ...CALM_STATE[name] } as Partial<Verbs[K]>, given[name] as Partial<Verbs[K]>, () => vi.fn());
  return {
    zolt: standIn<Bridge>({}, given.zolt, () => vi.fn(async () => undefined)),
    t: (key, params) => translate('en', key, params),
    el: collectElements(document),
    session: module('session'),
    turn: module('turn'),
    tools: module('tools'),
    history: module('history'),
    header: module('header'),
    userMenu: module('userMenu'),
    composer: module('composer'),
    approvals: module('approvals'),
  };
}

/** Puts the real module into the page, in place of its stand-in, and starts it. */
export function install<K extends keyof Verbs>(page: Page, name: K, make: Make<K>): Verbs[K] {
  const { verbs, start } = make(page);
  (page as Verbs)[name] = verbs;
  start?.();
  return verbs;
}

/** `given` is read anew each time, so that a test may change it or give getters. */
function standIn<T extends object>(members: Partial<T>, given: Partial<T> = {}, mock: () => unknown): T {
  return new Proxy(members as Record<string | symbol, unknown>, {
    get(target, name) {
      if (name in given) return given[name as keyof T];
      if (!(name in target)) target[name] = mock();
      return target[name];
    },
  }) as T;
}
