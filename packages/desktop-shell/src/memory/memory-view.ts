import { EventEmitter } from 'node:events';
import type { ShellView, ViewBounds, ViewEvent, ViewOptions } from '../shell';
import { subscribe } from '../subscribe';

/** A view without a real page. Tests can simulate the page and the user, and check what the app has done. */
export interface MemoryView extends ShellView {
  readonly options: ViewOptions;
  /** The URLs passed to `load`, in order. `finishLoading` and `failLoading` settle the latest load. */
  readonly loads: string[];
  /** The `isAutomatic` value of each `reload` call, in order. */
  readonly reloads: boolean[];
  bounds(): ViewBounds | undefined;
  isVisible(): boolean;
  isClosed(): boolean;
  /** The events that were sent to the bridge script, in order. */
  readonly received: { channel: string; payload: unknown }[];
  /** The scripts passed to `run`, in order. */
  readonly scripts: string[];
  /** Sets a function that computes the result of each later `run` call. If it throws, `run` rejects. */
  answerScripts(answer: (script: string) => unknown): void;
  /** Sets the PNG that `capture` returns. */
  setPicture(png: Uint8Array | null): void;
  setOutdated(isOutdated: boolean): void;
  finishLoading(): void;
  failLoading(error: string): void;
  /** Simulates a navigation by the page. Returns false if `mayNavigate` blocks it. */
  navigate(url: string, byPerson?: boolean): boolean;
  raise(event: ViewEvent): void;
  /** Simulates a dialog of the page. Returns false if no `dismissDialogs` listener is there to dismiss the dialog. */
  ask(question: string): boolean;
}

export function createMemoryView(options: ViewOptions = {}): MemoryView {
  const events = new EventEmitter();
  const loads: string[] = [];
  const reloads: boolean[] = [];
  const received: MemoryView['received'] = [];
  const scripts: string[] = [];
  const history: string[] = [];
  let historyIndex = -1;
  let loading: { url: string; done: Promise<void>; resolve(): void; reject(error: Error): void } | undefined;
  let answerScript: (script: string) => unknown = () => undefined;
  let picture: Uint8Array | null = null;
  let isOutdated = false;
  let bounds: ViewBounds | undefined;
  let isVisible = false;
  let isClosed = false;

  const raise = (event: ViewEvent) => void events.emit('event', event);
  const navigation = () => ({
    url: history[historyIndex] ?? '',
    canGoBack: historyIndex > 0,
    canGoForward: historyIndex < history.length - 1,
  });

  function show(url: string): void {
    history.splice(historyIndex + 1, Infinity, url);
    historyIndex += 1;
    raise({ kind: 'navigated', ...navigation() });
  }

  function move(step: number): void {
    if (history[historyIndex + step] === undefined) return;
    historyIndex += step;
    raise({ kind: 'navigated', ...navigation() });
    raise({ kind: 'loaded' });
  }

  return {
    options,
    load(url) {
      loads.push(url);
      loading?.reject(new Error('ERR_ABORTED'));
      let [resolve, reject] = [() => {}, (_error: Error) => {}];
      const done = new Promise<void>((...settle) => {
        [resolve, reject] = settle;
      });
      loading = { url, done, resolve, reject };
      return done;
    },
    async settled() {
      while (loading) await loading.done.catch(() => undefined);
    },
    reload: async (isAutomatic = false) => void reloads.push(isAutomatic),
    isOutdated: () => isOutdated,
    goBack: () => move(-1),
    goForward: () => move(1),
    forgetHistory() {
      history.splice(0, Infinity, ...history.slice(historyIndex, historyIndex + 1));
      historyIndex = history.length - 1;
    },
    navigation,
    setBounds(given) {
      bounds = given;
    },
    setVisible(given) {
      isVisible = given;
    },
    setName() {},
    focus() {},
    capture: async () => picture,
    async run(script) {
      scripts.push(script);
      return answerScript(script);
    },
    dismissDialogs: (listener) => subscribe(events, 'question', listener),
    ask: (question) => events.emit('question', question),
    send: (channel, payload) => void received.push({ channel, payload: structuredClone(payload) }),
    on: (listener) => subscribe(events, 'event', listener),
    close() {
      isClosed = true;
    },
    loads,
    reloads,
    bounds: () => bounds,
    isVisible: () => isVisible,
    isClosed: () => isClosed,
    received,
    scripts,
    answerScripts(answer) {
      answerScript = answer;
    },
    setPicture(png) {
      picture = png;
    },
    setOutdated(given) {
      isOutdated = given;
    },
    finishLoading() {
      const done = loading;
      loading = undefined;
      if (done) show(done.url);
      raise({ kind: 'loaded' });
      done?.resolve();
    },
    failLoading(error) {
      const failed = loading;
      loading = undefined;
      raise({ kind: 'failed', url: failed?.url ?? navigation().url, error });
      failed?.reject(new Error(error));
    },
    navigate(url, byPerson = false) {
      const isAllowed = options.mayNavigate?.(url, byPerson) ?? true;
      if (isAllowed) show(url);
      return isAllowed;
    },
    raise,
  };
}
