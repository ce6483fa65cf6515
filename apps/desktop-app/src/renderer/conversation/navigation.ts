import type { HydratedHistoryPayload } from '@zolt/agent-runtime/protocol/chat';
import { failureText } from '../failure-text';
import type { Needs, PageModule } from '../page';

/** Moves to another conversation or folder. If moves overlap, only the newest one counts. */
export interface Navigation {
  /** Whether a project is being created, downloaded or opened. */
  readonly isOnWayToFolder: boolean;
  /** Why the newest move has failed, for views that hide the chat and its error line. */
  readonly failure: string | undefined;
  /** Opens the conversation that `move.ask` returns. Resolves to true if the page now shows it. */
  moveToConversation(move: Move<HydratedHistoryPayload>): Promise<boolean>;
  /** Shows the folder to which `move.ask` has moved the agent. Resolves to true if the page now shows it. */
  moveToFolder(move: FolderMove): Promise<boolean>;
  /** Shows the agent's new folder after a move that this page did not start. */
  followAgent(): void;
}

/** A move to another conversation or folder. */
export interface Move<Answer> {
  /**
   * Asks the main process to move. Resolves to undefined if that has changed nothing. The signal aborts when the
   * student starts another move or signs out.
   */
  ask(signal: AbortSignal): Promise<Answer | undefined>;
  /** Returns the message for a failed move. `error` says why it failed. */
  failure(error: string): string;
  /** The title to show instead of the stored one. */
  title?: string;
  /** Whether to skip saving the drafts, because the open conversation is being deleted. */
  dropsDrafts?: boolean;
}

export type FolderMove = Omit<Move<unknown>, 'title'>;

export function createNavigation(
  page: Needs<'column' | 'place' | 'session' | 'sidebar' | 'view'>,
): PageModule<Navigation> {
  let pendingMoves = 0;
  let pendingFolderMoves = 0;
  let failureLine: string | undefined;
  /** Whether the main process has moved but the page hasn't, because a newer move had begun. */
  let isStale = false;

  async function move<Answer>(
    { ask, failure, dropsDrafts = false }: Move<Answer>,
    arrive: (answer: Answer, signal: AbortSignal) => Promise<boolean>,
  ): Promise<boolean> {
    const signal = page.view.beginConversationNavigation();
    const sessionSignal = page.session.signal;
    pendingMoves++;
    failureLine = undefined;
    try {
      if (!dropsDrafts) await page.saveDrafts();
      if (signal.aborted) return false;
      const answer = await ask(signal);
      if (signal.aborted) {
        isStale ||= answer !== undefined && !sessionSignal.aborted;
        return false;
      }
      if (answer === undefined) {
        page.tell('stayed');
        if (!isStale) await page.view.resume();
        return false;
      }
      isStale = false;
      return await arrive(answer, signal);
    } catch (error) {
      if (signal.aborted) return false;
      page.tell('stayed');
      isStale = false;
      const line = failure(failureText(page.t, error));
      if (await page.view.returnToOpen()) page.column.appendErrorMessage(line);
      if (!signal.aborted) failureLine = line;
      return false;
    } finally {
      pendingMoves--;
      if (pendingMoves === 0 && isStale) {
        isStale = false;
        void page.view.returnToOpen();
      }
    }
  }

  /** Marks the project's name as busy, because creating or downloading a project can take long. */
  function countFolderMoves(change: number): void {
    pendingFolderMoves += change;
    page.el.activeProject.ariaBusy = String(pendingFolderMoves > 0);
  }

  return {
    verbs: {
      get isOnWayToFolder() {
        return pendingFolderMoves > 0;
      },
      get failure() {
        return failureLine;
      },
      moveToConversation: (given) =>
        move(given, async (history) => {
          page.view.showHistory(history, given.title);
          void page.sidebar.loadConversationList();
          return true;
        }),
      async moveToFolder(given) {
        countFolderMoves(1);
        const hasArrived = await move(given, async (_, signal) => {
          await page.place.follow();
          const isShown = !signal.aborted && (await page.view.rehydrateAfterWorkspaceSwap());
          if (isShown) await page.sidebar.loadConversationList();
          return isShown;
        });
        countFolderMoves(-1);
        return hasArrived;
      },
      followAgent() {
        void page.sidebar.loadConversationList();
        page.view.followAgent();
      },
    },
  };
}
