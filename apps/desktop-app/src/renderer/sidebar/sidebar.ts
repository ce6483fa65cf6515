import type { ConversationRow } from '@zolt/agent-runtime/protocol/chat';
import { headerTitleFromList, nameOf } from '../header/header';
import type { Needs, PageModule } from '../page';
import { createPart } from '../widgets/dom';
import { createConversationRow, groupConversationsByTime } from './conversation-list';
import { keepFocus } from './keep-focus';

/** The student's conversations, and the ways from one to another. */
export interface Sidebar {
  /** As the main process listed them last. */
  readonly cachedConversations: readonly ConversationRow[];
  loadConversationList(): Promise<void>;
  renderConversationSidebar(): void;
  /** Opens a conversation of the list, in its own folder. */
  openConversationWhereItLives(row: ConversationRow): Promise<boolean>;
  /** What the student calls the conversation. */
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
  /** The way to a conversation that the student has chosen last, as long as it takes. */
  let opening: { clientId: string } | undefined;
  let cachedConversations: readonly ConversationRow[] | undefined;
  let listRequestGeneration = 0;
  /** Nobody can tell yet which conversations there are here. */
  let isUnknown = false;

  async function loadConversationList(): Promise<void> {
    const request = ++listRequestGeneration;
    const rows = await zolt.listConversations().catch(() => undefined); // the list says so
    if (request !== listRequestGeneration) return;
    cachedConversations = rows ?? [];
    isUnknown = rows === undefined;
    renderConversationSidebar();
    if (isUnknown) setTimeout(() => request === listRequestGeneration && loadConversationList(), RETRY_MS);
  }

  /** On a slow network the first answer is what this computer knows; the second one waits for the cloud. */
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
    if (isUnknown) return createPart('p', 'menu-note', t('sidebar.convUnknown'));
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
    const elsewhere = folderElsewhere(row);
    return createConversationRow(t, row, {
      title: titleOf(row),
      isOpen: clientId === page.conversation.activeClientId,
      isOpening: clientId === opening?.clientId,
      ...(elsewhere !== undefined && { elsewhere }),
      isBeingDeleted: deleting.has(clientId),
      onOpen() {
        goToChat();
        // While another one is on its way, the open one is where the student wants to stay.
        if (clientId !== page.conversation.activeClientId || opening) void openConversationWhereItLives(row);
      },
      onDelete: () => void deleteConversation(clientId),
    });
  }

  /** What the student types from now on is meant for the conversation that they have chosen. */
  function goToChat(): void {
    page.pane.uncoverChat();
    page.sidebarLayout.leaveForChat();
    el.input.focus();
  }

  /** The conversation's folder, when the agent works in another one. */
  function folderElsewhere({ scope }: ConversationRow): string | undefined {
    return page.place.folder === undefined || scope === page.place.folder ? undefined : scope;
  }

  const titleOf = (row: ConversationRow | undefined) => nameOf(t, row?.title) ?? t('header.newChat');

  async function openConversationWhereItLives(row: ConversationRow): Promise<boolean> {
    const way = { clientId: row.clientId };
    showOpening(way);
    const hasArrived = await goTo(row);
    if (opening === way) showOpening(undefined);
    return hasArrived;
  }

  /** In a narrow window the list has made room for the chat, which has to tell, too. */
  function showOpening(way: typeof opening): void {
    opening = way;
    el.messages.ariaBusy = String(way !== undefined);
    renderConversationSidebar();
  }

  async function goTo(row: ConversationRow): Promise<boolean> {
    const folder = folderElsewhere(row);
    if (folder !== undefined) {
      const arrival = page.projectMoves.switchToFolderOf(folder);
      const { signal } = page.view;
      if (!(await arrival) || signal.aborted) return false;
    }
    return page.navigation.moveToConversation({
      async ask() {
        const history = await zolt.switchConversation(row.clientId);
        // Whoever turns back finds the open conversation as they left it.
        return history.conversationId === page.conversation.activeClientId ? undefined : history;
      },
      title: titleOf(row),
      failure: (error) => t('conv.switchFailed', { error }),
    });
  }

  async function startConversation(): Promise<void> {
    goToChat();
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
      return history; // there is one when the open conversation is gone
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
        await replaceOpen(async () => history); // the student had gone there meanwhile
      } else if (!signal.aborted && isDeleted) {
        page.tell('stayed'); // the open one may have got a mission by it
      }
    }
    deleting.delete(id);
    if (isDeleted) await loadConversationList();
    else renderConversationSidebar();
  }

  /**
   * What happens in the open conversation shows there; of the others, and of work it has told of, the list has to
   * tell. A conversation that it does not know yet is a new one.
   */
  function noteChange({ conversationId }: { conversationId: string }): void {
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
        if (/^turn_(completed|failed)$/.test(payload.event.type)) noteChange(payload);
      });
      zolt.onApprovalRequest(noteChange);
      zolt.onApprovalClosed(noteChange);
      zolt.onAskChoiceRequest(noteChange);
      zolt.onAskChoiceClosed(noteChange);
      zolt.onFillBlanksRequest(noteChange);
      zolt.onFillBlanksClosed(noteChange);
      // A computer that wakes up often shows the window before it finds its network.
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
