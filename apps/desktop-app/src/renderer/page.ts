import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import type { Bridge } from '../window-bridge/bridge';
import type { PageElements } from './elements';
import type { MODULES } from './modules';

type Modules = typeof MODULES;

/** Everything that the page's modules ask of each other, by the name of the module that answers. */
export type Verbs = { readonly [Name in keyof Modules]: ReturnType<Modules[Name]>['verbs'] };

export interface PageBase {
  readonly zolt: Bridge;
  readonly t: Translate;
  readonly el: PageElements;
  /** Lets every module hear of something, in the order of the modules; one that fails stops no other. */
  tell(happening: keyof Hooks): void;
  /** Lets every module save what is being written in the open conversation; fails when one of them does. */
  saveDrafts(): Promise<void>;
}

export type Page = PageBase & Verbs;

/** What a module is given: the base, and the verbs of the modules that it names. */
export type Needs<Names extends keyof Verbs> = PageBase & Pick<Verbs, Names>;

export type Translate = (key: CatalogueKey, params?: Readonly<Record<string, string | number>>) => string;

/**
 * One module of the page: what the others may ask of it, and what it wants to hear of. Building it may read
 * elements and page storage; calls to other modules, listeners and first paints belong in `start`.
 */
export interface PageModule<V> extends Partial<Hooks> {
  verbs: V;
  /** Saves and locks what the student is writing, because they are about to leave it. */
  saveDrafts?(): Promise<void>;
}

export interface Hooks {
  /** Every module is there. */
  start(): void;
  /** Somebody has signed in or out, or was signed in when the page was loaded; the session knows. */
  signInChanged(): void;
  /** The agent works somewhere else, or more is known of where; `page.place` knows. */
  placeChanged(): void;
  /** Another conversation is open, or a new one has got its id; `page.conversation` knows. */
  conversationChanged(): void;
  /** The open conversation's history is drawn, and it can be written in. */
  conversationShown(): void;
  /** The open conversation has a running turn, one that the page sent or one that it found. */
  turnStarted(): void;
  /** The open conversation has no running turn any more, or another one was opened. */
  turnEnded(): void;
  /** The open conversation plans before it acts, or no longer; `page.plans` knows. */
  planModeChanged(): void;
  /** A mission has come to stand above the conversation, or has gone; `page.learning` knows. */
  missionShownChanged(): void;
  /**
   * The student has not left after all: what `saveDrafts` has locked can be written on. Told, too, when they have
   * deleted a conversation that was not open.
   */
  stayed(): void;
  /** All that was drawn of the conversation is gone, and so is what a module knew about it. */
  columnCleared(): void;
}
