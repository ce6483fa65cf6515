import { translate } from '@zolt/agent-runtime/i18n/catalog';
import { vi } from 'vitest';
import type { Bridge } from '../../window-bridge/bridge';
import { speakTo } from '../assemble';
import { markdownLoaded } from '../conversation/markdown/lazy-markdown';
import { collectElements } from '../elements';
import markup from '../index.html?raw';
import { MODULES } from '../modules';
import type { Page, PageModule, Verbs } from '../page';

await markdownLoaded;

type Given = { [Name in keyof Verbs]?: Partial<Verbs[Name]> } & { zolt?: Partial<Bridge> };

/** The state of mocked modules, unless a test sets another one. */
const DEFAULT_STATE: { [Name in keyof Verbs]?: Partial<Verbs[Name]> } = {
  session: { signal: new AbortController().signal },
  screen: { shown: undefined },
  conversation: { inflight: false, activeClientId: undefined, activeStreamId: undefined },
  view: {
    initialHydrationReady: true,
    signal: new AbortController().signal,
    dispatchUiEvent: (action) => action(),
  },
  navigation: { isOnWayToFolder: false },
  place: { folder: undefined, project: undefined, kind: 'free', packId: null, isFreeRoot: false },
  column: { element: undefined },
  activity: { elapsedText: '', statusLabel: '' },
  turn: { currentTurnId: undefined },
  tools: { activeWorkGroup: undefined },
  approvals: { isAwaited: false },
  plans: { workflowPlanMode: false },
  composerState: { currentEffort: 'medium', planModePreference: false },
  attachments: { hasAttachments: false, isPreparing: false, takeAttachments: () => [] },
  slashMenu: { takeKey: () => false, runSlashWord: () => false },
  pane: { isOpen: false },
  sidebar: { cachedConversations: [] },
  sidebarLayout: { coversChat: false, spareWidth: 0 },
  picker: { isPicking: false, pickedElement: undefined },
  queue: { queuedMessageId: undefined, queuedBubble: undefined, isStopping: false },
  learning: { isMissionShown: false },
};

const installed = new WeakMap<Page, PageModule<unknown>[]>();

/**
 * Creates a page with the real HTML and English texts, but with a mocked bridge and mocked modules. Members that are
 * missing in `given` are mock functions. Those of the bridge resolve to undefined.
 */
export function createTestPage(given: Given = {}): Page {
  document.body.innerHTML = new DOMParser().parseFromString(markup, 'text/html').body.innerHTML;
  const modules: PageModule<unknown>[] = [];
  const page = {
    zolt: mockMembers<Bridge>({}, given.zolt, () => vi.fn(async () => undefined)),
    t: (key, params) => translate('en', key, params),
    el: collectElements(document),
    ...speakTo(modules),
  } as Page;
  for (const name of Object.keys(MODULES) as (keyof Verbs)[]) {
    const verbs = mockMembers<object>({ ...DEFAULT_STATE[name] }, given[name], () => vi.fn());
    Object.defineProperty(page, name, { value: verbs, configurable: true });
  }
  installed.set(page, modules);
  return page;
}

/** Replaces the mocked module with the real one, and starts it. */
export function install<Name extends keyof Verbs>(page: Page, name: Name): Verbs[Name] {
  const module = MODULES[name](page) as PageModule<Verbs[Name]>;
  Object.defineProperty(page, name, { value: module.verbs });
  installed.get(page)?.push(module);
  module.start?.();
  return module.verbs;
}

type BridgeEvent = Extract<keyof Bridge, `on${string}`>;

/** Simulates an event from the main process. All installed modules receive it. */
export function happen<Name extends BridgeEvent>(
  page: Page,
  name: Name,
  payload: Parameters<Parameters<Bridge[Name]>[0]>[0],
): void {
  const subscriptions = vi.mocked(page.zolt[name]).mock.calls as [handler: (given: typeof payload) => void][];
  for (const [handler] of subscriptions) handler(payload);
}

/** Creates missing members with `mock`. Reads `given` at every access, so that a test may change it or use getters. */
function mockMembers<T extends object>(members: Partial<T>, given: Partial<T> = {}, mock: () => unknown): T {
  return new Proxy(members as Record<string | symbol, unknown>, {
    get(target, name) {
      if (name in given) return given[name as keyof T];
      if (!(name in target)) target[name] = mock();
      return target[name];
    },
  }) as T;
}
