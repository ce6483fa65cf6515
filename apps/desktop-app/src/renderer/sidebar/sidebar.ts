import type { ConversationRow } from '@zolt/agent-runtime/protocol/chat';
import { headerTitleFromList, nameOf } from '../header/header';
import type { Needs, PageModule } from '../page';
import { createPart } from '../widgets/dom';
import { createConversationRow, groupConversationsByTime } from './conversation-list';
import { keepFocus } from './keep-focus';

/** The list of the student's conversations, with actions to start, open and delete them. */
export interface Sidebar {
  /** The latest list from the main process. */
  readonly cachedConversations: readonly ConversationRow[];
  loadConversationList(): Promise<void>;
  renderConversationSidebar(): void;
  /** Opens the conversation. If it belongs to another folder, the agent moves there first. */
  openConversationWhereItLives(row: ConversationRow): Promise<boolean>;
  /** Returns the conversation's title, or "New chat" if it has none. */
  titleOf(row: ConversationRow | undefined): string;
}

const SLOW_ANSWER_MS = 500;
const RETRY_MS = 15_000;

export function createSidebar(
  page: Needs<
    | 'column'
    | 'conversation'
    | 'header'
    | 'navigation'
    | 'pane'
    | 'place'
    | 'projectMoves'
    | 'session'
    | 'sidebarLayout'
    | 'tabs'
    | 'view'
  >,
): PageModule<Sidebar> {
  const { zolt, t, el } = page;
  const deleting = new Set<string>();
  /** The conversation that is being opened, or the last one if the student has chosen several. */
  let opening: { clientId: string } | undefined;
  let cachedConversations: readonly ConversationRow[] | undefined;
  let listRequestGeneration = 0;
  /** Whether the last request for the list has failed. */
  let hasListFailed = false;

  async function loadConversationList(): Promise<void> {
    const request = ++listRequestGeneration;
    const rows = await zolt.listConversations().catch(() => undefined); // the sidebar then shows a message
    if (request !== listRequestGeneration) return;
    cachedConversations = rows ?? [];
    hasListFailed = rows === undefined;
    renderConversationSidebar();
    if (hasListFailed)
      setTimeout(() => request === listRequestGeneration && loadConversationList(), RETRY_MS);
  }

  /** On a slow network, the first answer contains only what this computer knows. The second one waits for the cloud. */
  async function loadFirstList(): Promise<void> {
    const { signal } = page.session;
    const askedAt = performance.now();
    await loadConversationList();
    if (performance.now() - askedAt > SLOW_ANSWER_MS && !signal.aborted) await loadConversationList();
  }

  function renderConversationSidebar(): void {
    const rows = cachedConversations;
    if (!rows) return;
    keepFocus(el.conversationList, () => {
      el.conversationList.replaceChildren(...(rows.length > 0 ? createGroups(rows) : [createEmptyNote()]));
    });
    const title = headerTitleFromList(page.conversation.activeClientId, rows, t);
    if (title) page.header.setTitle(title);
    page.tabs.renderConversationTabs();
  }

  function createEmptyNote(): HTMLElement {
    if (hasListFailed) return createPart('p', 'menu-note', t('sidebar.convUnknown'));
    const isProject = page.place.folder !== undefined && !page.place.isFreeRoot;
    const note = createPart('p', 'menu-note', t(isProject ? 'sidebar.convEmptyHere' : 'sidebar.convEmpty'));
    if (isProject) note.append(createPart('br', ''), t('sidebar.convEmptyElsewhere'));
    return note;
  }

  function createGroups(all: readonly ConversationRow[]): HTMLElement[] {
    return groupConversationsByTime(t, all).map(({ label, rows }) => {
      const group = createPart('section', '');
      const list = createPart('ul', 'plain-list');
      list.append(...rows.map(createRow));
      group.append(createPart('h2', 'group-title', label), list);
      return group;
    });
  }

  function createRow(row: ConversationRow): HTMLElement {
    const { clientId } = row;
    const elsewhere = otherFolderOf(row);
    return createConversationRow(t, row, {
      title: titleOf(row),
      isOpen: clientId === page.conversation.activeClientId,
      isOpening: clientId === opening?.clientId,
      ...(elsewhere !== undefined && { elsewhere }),
      isBeingDeleted: deleting.has(clientId),
      onOpen() {
        focusChat();
        // While another conversation is loading, a click on the open one cancels the switch.
        if (clientId !== page.conversation.activeClientId || opening) void openConversationWhereItLives(row);
      },
      onDelete: () => void deleteConversation(clientId),
    });
  }

  /** Shows the chat and focuses the message box, because the student will write in the chosen conversation. */
  function focusChat(): void {
    page.pane.uncoverChat();
    page.sidebarLayout.leaveForChat();
    el.input.focus();
  }

  /** The conversation's folder, when the agent works in another one. */
  function otherFolderOf({ scope }: ConversationRow): string | undefined {
    return page.place.folder === undefined || scope === page.place.folder ? undefined : scope;
  }

  const titleOf = (row: ConversationRow | undefined) => nameOf(t, row?.title) ?? t('header.newChat');

  async function openConversationWhereItLives(row: ConversationRow): Promise<boolean> {
    const choice = { clientId: row.clientId };
    showOpening(choice);
    const hasArrived = await switchTo(row);
    if (opening === choice) showOpening(undefined);
    return hasArrived;
  }

  /** Marks the conversation as loading, in the list and in the chat. In a narrow window, only the chat is visible. */
  function showOpening(choice: typeof opening): void {
    opening = choice;
    el.messages.ariaBusy = String(choice !== undefined);
    renderConversationSidebar();
  }

  async function switchTo(row: ConversationRow): Promise<boolean> {
    const folder = otherFolderOf(row);
    if (folder !== undefined) {
      const arrival = page.projectMoves.switchToFolderOf(folder);
      const { signal } = page.view;
      if (!(await arrival) || signal.aborted) return false;
    }
    return page.navigation.moveToConversation({
      async ask() {
        const history = await zolt.switchConversation(row.clientId);
        // If the student returns to the open conversation, the page has nothing to render.
        return history.conversationId === page.conversation.activeClientId ? undefined : history;
      },
      title: titleOf(row),
      failure: (error) => t('conv.switchFailed', { error }),
    });
  }

  async function startConversation(): Promise<void> {
    focusChat();
    el.newConversationBtn.disabled = true;
    await page.navigation.moveToConversation({
      ask: () => zolt.newConversation(),
      title: t('header.newChat'),
      failure: (error) => t('conv.newFailed', { error }),
    });
    el.newConversationBtn.disabled = false;
  }

  async function deleteConversation(id: string): Promise<void> {
    if (deleting.has(id)) return;
    deleting.add(id);
    renderConversationSidebar();
    let isDeleted = false;
    const remove = async () => {
      const { status, history } = await zolt.deleteConversation(id);
      isDeleted = status === 'deleted';
      return history; // `history` is set only if the open conversation was deleted
    };
    const failure = () => t('conv.deleteFailed');
    const replaceOpen = (ask: typeof remove) =>
      page.navigation.moveToConversation({ ask, dropsDrafts: true, failure });
    if (id === page.conversation.activeClientId) await replaceOpen(remove);
    else {
      const { signal } = page.session;
      const history = await remove().catch(() => {
        if (!signal.aborted) page.view.dispatchUiEvent(() => page.column.appendErrorMessage(failure()));
      });
      if (!signal.aborted && history) {
        await replaceOpen(async () => history); // the student had opened this conversation meanwhile
      } else if (!signal.aborted && isDeleted) {
        page.tell('stayed'); // a mission of the deleted conversation continues in the open one
      }
    }
    deleting.delete(id);
    if (isDeleted) await loadConversationList();
    else renderConversationSidebar();
  }

  /**
   * Reloads the list after an event, unless the event only concerns the open conversation. The list is also reloaded if
   * it marks that conversation as running, or doesn't contain it yet.
   */
  function reloadIfAffected({ conversationId }: { conversationId: string }): void {
    const row = cachedConversations?.find(({ clientId }) => clientId === conversationId);
    if (!row || row.running || conversationId !== page.conversation.activeClientId)
      void loadConversationList();
  }

  return {
    verbs: {
      get cachedConversations() {
        return cachedConversations ?? [];
      },
      loadConversationList,
      renderConversationSidebar,
      openConversationWhereItLives,
      titleOf,
    },
    start() {
      el.newConversationBtn.addEventListener('click', () => void startConversation());
      zolt.onStreamEvent((payload) => {
        if (/^turn_(completed|failed)$/.test(payload.event.type)) reloadIfAffected(payload);
      });
      zolt.onApprovalRequest(reloadIfAffected);
      zolt.onApprovalClosed(reloadIfAffected);
      zolt.onAskChoiceRequest(reloadIfAffected);
      zolt.onAskChoiceClosed(reloadIfAffected);
      zolt.onFillBlanksRequest(reloadIfAffected);
      zolt.onFillBlanksClosed(reloadIfAffected);
      // After sleep, the window often appears before the computer is online, so the list may have failed to load.
      addEventListener('online', () => {
        if (page.session.signedIn) void loadConversationList();
      });
    },
    placeChanged: renderConversationSidebar,
    conversationChanged: renderConversationSidebar,
    signInChanged() {
      listRequestGeneration++;
      cachedConversations = undefined;
      el.conversationList.replaceChildren();
      page.tabs.renderConversationTabs();
      if (page.session.signedIn) void loadFirstList();
    },
  };
}
