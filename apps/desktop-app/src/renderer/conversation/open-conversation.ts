/*
 * Holds the open conversation's state in closure variables that others read through getters, so it
 * changes only through the verbs and `columnCleared`. A new conversation id and the turn flag are
 * announced with `page.tell`, but a new stream is not.
 */
import type { PageBase, PageModule } from '../page';

/** The open conversation, and whether a turn is running in it. */
export interface OpenConversation {
  readonly inflight: boolean;
  readonly activeClientId: string | undefined;
  /** The agent host whose events are rendered. */
  readonly activeStreamId: string | undefined;
  setActiveConversation(id: string | undefined): void;
  followStream(streamId: string | undefined): void;
  setInflight(on: boolean): void;
}

export function createOpenConversation(page: PageBase): PageModule<OpenConversation> {
  let inflight = false;
  let activeClientId: string | undefined;
  let activeStreamId: string | undefined;

  return {
    verbs: {
      get inflight() {
        return inflight;
      },
      get activeClientId() {
        return activeClientId;
      },
      get activeStreamId() {
        return activeStreamId;
      },
      setActiveConversation(id) {
        // Setting the same id again must not announce a change.
        if (id === activeClientId) return;
        activeClientId = id;
        page.tell('conversationChanged');
      },
      followStream(streamId) {
        activeStreamId = streamId;
      },
      setInflight(on) {
        inflight = on;
        page.tell(on ? 'turnStarted' : 'turnEnded');
      },
    },
    // Clearing the column forgets only the stream; the conversation id and the turn flag stay.
    columnCleared() {
      activeStreamId = undefined;
    },
  };
}
