import type { Bridge } from '../../../window-bridge/bridge';
import type { Locale } from '../../page-i18n';
import type { PaneTab } from '../../workbench/pane-stage';

/** What the chat page does for the learning side; where something is absent, the step that needs it is left out. */
export interface CapabilityViewOptions {
  bridge: Bridge;
  locale(): Locale;
  /** Opens the conversation wherever it lives, and says itself when it cannot. */
  openConversation?(conversationId: string): Promise<void>;
  /** Makes a project and stands in its folder, which then belongs to the pack; says itself when it cannot. */
  startFreshProject?(name: string, slug: string | undefined, packId: string | undefined): Promise<boolean>;
  enterPackFolder?(packId: string): Promise<PackFolderMove>;
  /** Why the last of these two ways has failed, where that is known. */
  whyNotMoved?(): string | undefined;
  /** Has the chat offer a new sign-in, after which the mission goes on. */
  offerSignIn?(): void;
  /** Other conversations belong to the folder now. */
  onScopeChanged?(): void;
  /** The page's own write must not disturb the preview. */
  onAnswerSaving?(): void;
  openInPreview?(path: string): void;
  showLesson?(path: string, userInitiated: boolean): void;
  showWork?(): void;
  /** What the student looks at beside the chat. */
  currentPaneTab?(): PaneTab | undefined;
  /** Shows the work because the student has asked for it. */
  showGame?(): void;
  /**
   * The chat page follows the mission that is running, next or just finished: the sentence that begins it,
   * its id while it runs, and whether it lives in another conversation than the open one.
   */
  onActiveMissionChanged?(
    active: boolean,
    starter: string | undefined,
    missionId: string | undefined,
    elsewhere: boolean,
  ): void;
  /** The pack whose mission folder the agent works in. */
  folderPackId?(): string | undefined;
  currentConversationId?(): string | undefined;
  onScreenChanged?(screen: LearningScreen): void;
  /** Leaves a mission's folder. */
  onEnterFreeMode?(): Promise<void>;
}

/**
 * "none" says that the pack has no folder, neither on this computer nor in the cloud. If it had one that somebody has
 * deleted or moved away, it is "restored" from the cloud, or "lost".
 */
export type PackFolderMove = 'failed' | 'none' | 'lost' | 'here' | 'moved' | 'restored';

export type LearningScreen = 'lobby' | 'chat';
