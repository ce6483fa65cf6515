import { EventEmitter } from 'node:events';
import type { ShellView, ViewBounds, ViewEvent, ViewOptions } from '../shell';
import { subscribe } from '../subscribe';

/** An embedded view without a screen, and what its page and the person in front of it can do. */
export interface MemoryView extends ShellView {
  readonly options: ViewOptions;
  /** The addresses that were loaded, in order. Each load settles with `finishLoading` or `failLoading`. */
  readonly loads: string[];
  /** For each reload, whether it was automatic. */
  readonly reloads: boolean[];
  bounds(): ViewBounds | undefined;
  isVisible(): boolean;
  isClosed(): boolean;
  /** What reached the bridge script. */
  readonly received: { channel: string; payload: unknown }[];
  /** The scripts that ran in the page, and what the next ones answer: a value, or an error to throw. */
  readonly scripts: string[];
  answerScripts(answer: (script: string) => unknown): void;
  /** The PNG that `capture` gives. */
  setPicture(png: Uint8Array | null): void;
  finishLoading(): void;
  failLoading(error: string): void;
  /** The page leads itself to an address, after a click of the person if need be; false when that was refused. */
  navigate(url: string, byPerson?: boolean): boolean;
  raise(event: ViewEvent): void;
  /** The page asks in a box of its own; false when that is still open. */
  ask(question: string): boolean;
}

export function createMemoryView(options: ViewOptions = {}): MemoryView {
  const events = new EventEmitter();
  const loads: string[] = [];
  const reloads: boolean[] = [];
  const received: MemoryView['received'] = [];
  const scripts: string[] = [];
  const history: string[] = [];
  let place = -1;
  let loading: { url: string; done: Promise<void>; resolve(): void; reject(error: Error): void } | undefined;
  let answerScript: (script: string) => unknown = () => undefined;
  let picture: Uint8Array | null = null;
  let bounds: ViewBounds | undefined;
  let isVisible = false;
  let isClosed = false;

  const raise = (event: ViewEvent) => void events.emit('event', event);
  const navigation = () => ({
    url: history[place] ?? '',
    canGoBack: place > 0,
    canGoForward: place < history.length - 1,
  });

  function show(url: string): void {
    history.splice(place + 1, Infinity, url);
    place += 1;
    raise({ kind: 'navigated', ...navigation() });
  }

  function move(step: number): void {
    if (history[place + step] === undefined) return;
    place += step;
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
    reload: (isAutomatic = false) => void reloads.push(isAutomatic),
    goBack: () => move(-1),
    goForward: () => move(1),
    forgetHistory() {
      history.splice(0, Infinity, ...history.slice(place, place + 1));
      place = history.length - 1;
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
    answerQuestions: (listener) => subscribe(events, 'question', listener),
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
