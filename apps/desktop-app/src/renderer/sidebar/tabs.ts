/*
 * Keeps a list of opened conversations and draws it as a strip of tabs. Clicks and Ctrl+Tab do not
 * change the list directly: they ask the sidebar to open a conversation, and the tab follows when
 * renderConversationTabs next runs and reads activeClientId. Closing a tab is the exception, as it
 * edits the list itself and then redraws. The sidebar's cached rows decide which tabs can be
 * shown.
 */
import type { ConversationRow } from '@zolt/agent-runtime/protocol/chat';
import type { Needs, PageModule } from '../page';
import { createPart } from '../widgets/dom';
import { createIcon } from '../widgets/icons';
import { conversationMark } from './conversation-list';
import { closeTab, cycle, EMPTY_TABS, openTab, retainExisting } from './conversation-tabs';
import { keepFocus, preventFocusOnClick } from './keep-focus';

/** The strip of conversations opened since the page was loaded. */
export interface Tabs {
  renderConversationTabs(): void;
}

export function createTabs(page: Needs<'conversation' | 'pane' | 'sidebar'>): PageModule<Tabs> {
  const { t, el } = page;
  let tabs = EMPTY_TABS;

  const rowOf = (id: string | undefined) =>
    page.sidebar.cachedConversations.find(({ clientId }) => clientId === id);

  function renderConversationTabs(): void {
    const open = page.conversation.activeClientId;
    tabs = retainExisting(
      tabs,
      page.sidebar.cachedConversations.map(({ clientId }) => clientId),
    );
    // Read before openTab, so that the comparison at the end tells whether this redraw moved to
    // another tab.
    const { activeId } = tabs;
    // An open conversation without a cached row gets no tab until a later redraw finds its row.
    if (open !== undefined && rowOf(open)) tabs = openTab(tabs, open);
    const rows = tabs.openIds.flatMap((id) => rowOf(id) ?? []);
    // A single tab offers nothing to switch to, so the strip appears from two rows on.
    el.convTabs.hidden = rows.length < 2;
    keepFocus(el.convTabs, () => {
      el.convTabs.replaceChildren(...(rows.length < 2 ? [] : rows.map(createTab)));
    });
    // Other redraws do not call for scrolling, so a student who has scrolled along the strip is
    // not pulled back to the open tab.
    if (tabs.activeId !== activeId) showOpenTab();
  }

  /** Scrolls to the open tab, because the strip may be too narrow for all tabs. */
  function showOpenTab(): void {
    const tab = el.convTabs.querySelector('.conv-tab:has([aria-current])');
    tab?.scrollIntoView({ block: 'nearest', inline: 'nearest' });
  }

  function createTab(row: ConversationRow): HTMLElement {
    const title = page.sidebar.titleOf(row);
    const main = createPart('button', 'tab');
    main.type = 'button';
    main.title = title;
    if (row.clientId === page.conversation.activeClientId) main.ariaCurrent = 'true';
    const mark = conversationMark(t, row);
    main.append(...(mark ? [mark] : []), createPart('span', 'row-title', title));
    main.addEventListener('click', () => {
      el.input.focus(); // the student will write in the chosen conversation
      void openConversation(row.clientId);
    });

    const close = createPart('button', 'icon-button row-end');
    close.type = 'button';
    close.title = t('tabs.closeHint');
    close.ariaLabel = `${t('tabs.close')} — ${title}`;
    close.append(createIcon('close'));
    close.addEventListener('click', () => void closeTabAndFollow(row.clientId));
    preventFocusOnClick(close);

    const tab = createPart('div', 'conv-tab');
    tab.dataset.conversationId = row.clientId;
    tab.append(main, close);
    return tab;
  }

  // Resolves to true if the conversation is already open, and to false if its row has gone from
  // the cache. closeTabAndFollow relies on this result to decide whether the tab may go.
  async function openConversation(id: string): Promise<boolean> {
    if (id === page.conversation.activeClientId) return true;
    const row = rowOf(id);
    return row !== undefined && page.sidebar.openConversationWhereItLives(row);
  }

  /**
   * Closes the tab. If its conversation is open, the neighbour opens first, because every redraw restores the tab of
   * the open conversation.
   */
  async function closeTabAndFollow(id: string): Promise<void> {
    // Only looks up the neighbour. The list stays unchanged here, so the tab remains if the
    // neighbour cannot be opened.
    const next = closeTab(tabs, id).activeId;
    if (id === page.conversation.activeClientId && next !== undefined && !(await openConversation(next)))
      return;
    // Computed afresh from the current list, since a redraw during the await may have replaced it.
    tabs = closeTab(tabs, id);
    renderConversationTabs();
  }

  function onKeyDown(event: KeyboardEvent): void {
    const { key, ctrlKey, shiftKey, altKey, metaKey } = event;
    if (key !== 'Tab' || !ctrlKey || altKey || metaKey) return;
    const areTabsInReach = el.lobbyScreen.hidden && !document.querySelector('dialog[open]');
    if (tabs.openIds.length < 2 || !areTabsInReach) return;
    const next = cycle(tabs, shiftKey ? -1 : 1);
    // Leaves before preventDefault, so a key press that switches nothing keeps its normal effect.
    if (next === undefined || next === page.conversation.activeClientId) return;
    event.preventDefault();
    page.pane.uncoverChat();
    void openConversation(next);
  }

  return {
    verbs: { renderConversationTabs },
    start() {
      // The capture phase on the window comes before handlers on elements, so one that stops
      // propagation cannot swallow the shortcut.
      addEventListener('keydown', onKeyDown, { capture: true });
      // A narrower strip can push the open tab out of sight without any redraw.
      new ResizeObserver(showOpenTab).observe(el.convTabs);
    },
    // The next redraw starts from an empty list, without the tabs opened under the previous
    // sign-in state.
    signInChanged() {
      tabs = EMPTY_TABS;
    },
  };
}
