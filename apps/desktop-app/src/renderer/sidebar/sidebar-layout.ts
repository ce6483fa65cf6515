import type { Needs, PageModule } from '../page';
import { readStored, writeStored } from '../page-storage';
import { wireSplitter } from '../widgets/splitter';
import { SINGLE_PANE_BELOW_PX, sidebarAutoCollapseStep } from '../workbench/workbench-layout';

/** How wide the sidebar is, and whether it shows. */
export interface SidebarLayout {
  toggleSidebar(): void;
  /** Beside it the chat has no room: it stands above the chat, which waits until the sidebar is closed. */
  readonly coversChat: boolean;
  uncoverChat(): void;
  /** The student goes on in a chat: what they opened the sidebar for is done. */
  leaveForChat(): void;
  /** What the workbench gains when the sidebar makes room for the pane: nothing while the student asks for it. */
  readonly spareWidth: number;
  /** Closes the sidebar while chat and pane need its room, and opens it after that. */
  makeRoom(): void;
}

const COLLAPSED_KEY = 'zolt-sidebar-collapsed';
const WIDTH_KEY = 'zolt-sidebar-width';
const SIDEBAR_WIDTH_MIN = 200;
const SIDEBAR_WIDTH_MAX = 520;
const SIDEBAR_WIDTH_DEFAULT = 264;

export function createSidebarLayout(page: Needs<'learning' | 'pane'>): PageModule<SidebarLayout> {
  const { el } = page;
  const toggles = [el.sidebarToggle, el.titleBarSidebarToggle];
  let collapsed = false;
  let autoCollapsed = false;
  /** A mission beside the chat has taken the room. */
  let missionCollapsed = false;
  let chosen = false;
  /** The student has opened it, and not gone on to a chat yet. */
  let isAskedFor = false;

  function applySidebarCollapsed(on: boolean): void {
    const takesFocus = on && el.sidebar.contains(document.activeElement);
    collapsed = on;
    document.body.classList.toggle('sidebar-collapsed', on);
    for (const toggle of toggles) toggle.ariaExpanded = String(!on);
    el.chatMain.inert = coversChat();
    if (takesFocus) toggles.find((toggle) => toggle.checkVisibility())?.focus(); // it leads back
  }

  const coversChat = () => !collapsed && getComputedStyle(el.sidebar).position === 'absolute';

  function uncoverChat(): void {
    if (coversChat()) toggleSidebar();
  }

  function leaveForChat(): void {
    uncoverChat();
    isAskedFor = false;
    makeRoom();
  }

  /** Wider, it would take the room of chat and pane; the student may ask for that. */
  function widthBesidePane(): number {
    const hasBoth = page.pane.isOpen && !page.pane.isSinglePaneWidth();
    return hasBoth && !isAskedFor ? innerWidth - SINGLE_PANE_BELOW_PX - 1 : Number.POSITIVE_INFINITY;
  }

  function applySidebarAutoCollapse(): void {
    const isInTheWay = Number.parseFloat(el.sidebar.style.width) > widthBesidePane();
    const step = sidebarAutoCollapseStep(innerWidth, { collapsed, autoCollapsed, chosen, isInTheWay });
    if (step === undefined) return;
    autoCollapsed = step;
    applySidebarCollapsed(step);
  }

  function applySidebarMissionCollapse(): void {
    const isMissionShown = page.learning.isMissionShown;
    if (chosen || isMissionShown === missionCollapsed || (isMissionShown && collapsed)) return;
    missionCollapsed = isMissionShown;
    applySidebarCollapsed(isMissionShown);
    if (!isMissionShown) applySidebarAutoCollapse();
  }

  function makeRoom(): void {
    applySidebarAutoCollapse();
    applySidebarMissionCollapse();
  }

  function applySidebarWidth(px: number): void {
    const ceiling = Math.min(SIDEBAR_WIDTH_MAX, innerWidth / 2);
    const width = Math.max(SIDEBAR_WIDTH_MIN, Math.min(px, ceiling));
    el.sidebar.style.width = `${Math.round(width)}px`;
  }

  function toggleSidebar(): void {
    chosen = true;
    isAskedFor = collapsed;
    autoCollapsed = false;
    applySidebarCollapsed(!collapsed);
    writeStored(COLLAPSED_KEY, collapsed ? '1' : '0');
  }

  function fitWindow(): void {
    applySidebarWidth(readSidebarWidth());
    makeRoom();
    // Whoever is writing in the chat goes on, also when the sidebar would come to stand above it.
    const isInTheWay = coversChat() && !el.chatMain.inert;
    autoCollapsed ||= isInTheWay;
    applySidebarCollapsed(collapsed || isInTheWay);
  }

  return {
    verbs: {
      toggleSidebar,
      get coversChat() {
        return coversChat();
      },
      uncoverChat,
      leaveForChat,
      get spareWidth() {
        return isAskedFor ? 0 : el.sidebar.getBoundingClientRect().width;
      },
      makeRoom,
    },
    start() {
      applySidebarCollapsed(readStored(COLLAPSED_KEY) === '1');
      fitWindow();
      addEventListener('resize', fitWindow);
      for (const toggle of toggles) toggle.addEventListener('click', toggleSidebar);
      el.chatMain.parentElement?.addEventListener('click', ({ target, currentTarget }) => {
        if (target === currentTarget) uncoverChat(); // what waits below the sidebar leaves its clicks to its frame
      });
      wireSplitter({
        splitter: el.sidebarSplitter,
        place: () => el.sidebar.getBoundingClientRect().right,
        move(clientX) {
          const width = clientX - el.sidebar.getBoundingClientRect().left;
          applySidebarWidth(Math.min(width, widthBesidePane()));
        },
        onEnd() {
          const width = Math.round(el.sidebar.getBoundingClientRect().width);
          if (width >= SIDEBAR_WIDTH_MIN) writeStored(WIDTH_KEY, String(width));
        },
      });
    },
    missionShownChanged: applySidebarMissionCollapse,
  };
}

function readSidebarWidth(): number {
  const width = Number.parseFloat(readStored(WIDTH_KEY) ?? '');
  return Number.isFinite(width) && width >= SIDEBAR_WIDTH_MIN ? width : SIDEBAR_WIDTH_DEFAULT;
}
