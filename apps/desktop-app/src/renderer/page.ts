import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import type { Bridge } from '../window-bridge/bridge';
import type { PageElements } from './elements';
import type { MODULES } from './modules';

type Modules = typeof MODULES;

/** The functions and values that each module offers to the others, by the name of the module. */
export type Verbs = { readonly [Name in keyof Modules]: ReturnType<Modules[Name]>['verbs'] };

export interface PageBase {
  readonly zolt: Bridge;
  readonly t: Translate;
  readonly el: PageElements;
  /** Calls a hook of every module, in the order of the modules. An error in one module does not stop the others. */
  tell(hook: keyof Hooks): void;
  /** Lets every module save what the student is writing in the open conversation. Rejects if one module fails. */
  saveDrafts(): Promise<void>;
}

export type Page = PageBase & Verbs;

/** What a module receives: the base, and the verbs of the modules in `Names`. */
export type Needs<Names extends keyof Verbs> = PageBase & Pick<Verbs, Names>;

export type Translate = (key: CatalogueKey, params?: Readonly<Record<string, string | number>>) => string;

/**
 * One module of the page: the verbs that other modules can call, and its hooks. While a module is built, it may read
 * elements and page storage. Calls to other modules, listeners and first renders belong in `start`.
 */
export interface PageModule<V> extends Partial<Hooks> {
  verbs: V;
  /** Saves and locks what the student is writing, because they are about to leave the conversation. */
  saveDrafts?(): Promise<void>;
}

export interface Hooks {
  /** Called when every module is built. */
  start(): void;
  /** Called for every sign-in state that arrives, even if nothing has changed; see `page.session`. */
  signInChanged(): void;
  /** Called when the agent's folder changes, or when more is known about it; see `page.place`. */
  placeChanged(): void;
  /** Called when another conversation opens, or when a new one gets its id; see `page.conversation`. */
  conversationChanged(): void;
  /** Called when the open conversation's history is rendered and the student can write. */
  conversationShown(): void;
  /** Called when the open conversation has a running turn, started by this page or already under way. */
  turnStarted(): void;
  /** Called when the open conversation's turn has ended, or when another conversation was opened. */
  turnEnded(): void;
  /** Called when plan mode starts or ends in the open conversation; see `page.plans`. */
  planModeChanged(): void;
  /** Called when a mission appears above the conversation or disappears; see `page.learning`. */
  missionShownChanged(): void;
  /**
   * Called when the student stays in the conversation after all. Modules then unlock what `saveDrafts` has locked. Also
   * called when the student has deleted a conversation that was not open.
   */
  stayed(): void;
  /** Called when the rendered conversation was removed, so that modules reset their state for it. */
  columnCleared(): void;
}
