import type { HydratedHistoryPayload } from '@zolt/agent-runtime/protocol/chat';
import { failureText } from '../failure-text';
import type { Needs, PageModule } from '../page';

/** Every way to another conversation or folder; only the newest is followed. */
export interface Navigation {
  /** A project is being made, fetched or opened. */
  readonly isOnWayToFolder: boolean;
  /** The line that says why the newest move has failed, for those who don't see the chat. */
  readonly failure: string | undefined;
  /** Opens the conversation that the main process answers with. */
  moveToConversation(move: Move<HydratedHistoryPayload>): Promise<boolean>;
  /** Shows the folder that the main process has moved the agent to. */
  moveToFolder(move: FolderMove): Promise<boolean>;
  /** Shows what is open in the folder that somebody else has moved the agent to. */
  followAgent(): void;
}

/** What one way does differently. Each answers whether the student has arrived. */
export interface Move<Answer> {
  /**
   * Asks the main process to move; no answer means that it has left everything as it was. The signal ends when the
   * student wants something else.
   */
  ask(signal: AbortSignal): Promise<Answer | undefined>;
  /** The line for a failure, with the error's text. */
  failure(error: string): string;
  /** The title to show instead of the stored one. */
  title?: string;
  /** Nothing needs to be saved in a conversation that goes away. */
  dropsDrafts?: boolean;
}

export type FolderMove = Omit<Move<unknown>, 'title'>;

export function createNavigation(
  page: Needs<'column' | 'place' | 'session' | 'sidebar' | 'view'>,
): PageModule<Navigation> {
  let underWay = 0;
  let folderMoves = 0;
  let failureLine: string | undefined;
  /** The main process has moved, and the page has not followed because something newer had begun. */
  let isStale = false;

  async function move<Answer>(
    { ask, failure, dropsDrafts = false }: Move<Answer>,
    arrive: (answer: Answer, signal: AbortSignal) => Promise<boolean>,
  ): Promise<boolean> {
    const signal = page.view.beginConversationNavigation();
    const person = page.session.signal;
    underWay++;
    failureLine = undefined;
    try {
      if (!dropsDrafts) await page.saveDrafts();
      if (signal.aborted) return false;
      const answer = await ask(signal);
      if (signal.aborted) {
        isStale ||= answer !== undefined && !person.aborted;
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
      underWay--;
      if (underWay === 0 && isStale) {
        isStale = false;
        void page.view.returnToOpen();
      }
    }
  }

  /** Making or downloading a project takes its time. */
  function countFolderMoves(change: number): void {
    folderMoves += change;
    page.el.activeProject.ariaBusy = String(folderMoves > 0);
  }

  return {
    verbs: {
      get isOnWayToFolder() {
        return folderMoves > 0;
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
