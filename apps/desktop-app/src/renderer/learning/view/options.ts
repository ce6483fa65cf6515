import type { Bridge } from '../../../window-bridge/bridge';
import type { Locale } from '../../page-i18n';
import type { PaneTab } from '../../workbench/pane-stage';

/** What the course needs from the rest of the page. If an optional function is missing, the course skips that step. */
export interface CapabilityViewOptions {
  bridge: Bridge;
  locale(): Locale;
  /** Opens the conversation, and its folder if necessary. Shows errors in the chat. */
  openConversation?(conversationId: string): Promise<void>;
  /** Creates a project for the pack and opens its folder. Shows errors in the chat. */
  startFreshProject?(name: string, slug: string | undefined, packId: string | undefined): Promise<boolean>;
  enterPackFolder?(packId: string): Promise<PackFolderMove>;
  /** Why the last `startFreshProject` or `enterPackFolder` failed. Undefined if the reason is unknown. */
  whyNotMoved?(): string | undefined;
  /** Asks the student in the chat to sign in again. */
  offerSignIn?(): void;
  /** Called after a mission has started, because the list of conversations may have changed. */
  onScopeChanged?(): void;
  /** Called before an answer is saved, so that the preview does not reload. */
  onAnswerSaving?(): void;
  openInPreview?(path: string): void;
  showLesson?(path: string, userInitiated: boolean): void;
  showWork?(): void;
  /** The tab that is open beside the chat. */
  currentPaneTab?(): PaneTab | undefined;
  /** Shows the student's work and moves the focus there. Call this only if the student asked for it. */
  showGame?(): void;
  /** Called whenever the now card is rendered, even if the mission is still the same. */
  onActiveMissionChanged?(
    /** Also true while the dialog about a finished mission is open. */
    active: boolean,
    /** The first message that the mission suggests. */
    starter: string | undefined,
    missionId: string | undefined,
    /** Whether the mission belongs to a different conversation than the open one. */
    elsewhere: boolean,
  ): void;
  /** The pack that the open folder belongs to. */
  folderPackId?(): string | undefined;
  currentConversationId?(): string | undefined;
  onScreenChanged?(screen: LearningScreen): void;
  /** Switches from the mission's folder to the free folder. */
  onEnterFreeMode?(): Promise<void>;
}

/**
 * "none" means that the pack has no folder yet. If the folder was deleted or moved away, it is "restored" from the
 * cloud, or "lost" if the cloud has no copy.
 */
export type PackFolderMove = 'failed' | 'none' | 'lost' | 'here' | 'moved' | 'restored';

export type LearningScreen = 'lobby' | 'chat';
