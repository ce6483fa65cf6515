import type { Needs, PageModule } from '../page';
import { readStored, writeStored } from '../page-storage';
import { wireSplitter } from '../widgets/splitter';
import { SINGLE_PANE_BELOW_PX, sidebarAutoCollapseStep } from '../workbench/workbench-layout';

/** The sidebar's width, and whether the sidebar is open. */
export interface SidebarLayout {
  toggleSidebar(): void;
  /** Whether the open sidebar overlays the chat, which is inert meanwhile. Happens only in narrow windows. */
  readonly coversChat: boolean;
  uncoverChat(): void;
  /** Call this when the student continues in a chat. The sidebar may then close to make room. */
  leaveForChat(): void;
  /** The width that the workbench gains if the sidebar closes. 0 while the student wants the sidebar open. */
  readonly spareWidth: number;
  /** Closes the sidebar while the chat and the pane need its room, and opens it again afterwards. */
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
  /** Whether the sidebar was closed to make room for a mission. */
  let missionCollapsed = false;
  let chosen = false;
  /** Whether the student has opened the sidebar and hasn't continued in a chat yet. */
  let isOpenedByStudent = false;

  function applySidebarCollapsed(on: boolean): void {
    const hadFocus = on && el.sidebar.contains(document.activeElement);
    collapsed = on;
    document.body.classList.toggle('sidebar-collapsed', on);
    for (const toggle of toggles) toggle.ariaExpanded = String(!on);
    el.chatMain.inert = coversChat();
    if (hadFocus) toggles.find((toggle) => toggle.checkVisibility())?.focus(); // this button opens the sidebar again
  }

  const coversChat = () => !collapsed && getComputedStyle(el.sidebar).position === 'absolute';

  function uncoverChat(): void {
    if (coversChat()) toggleSidebar();
  }

  function leaveForChat(): void {
    uncoverChat();
    isOpenedByStudent = false;
    makeRoom();
  }

  /**
   * Returns the width up to which the sidebar leaves enough room for chat and pane. No limit if the student opened it.
   */
  function maxWidthBesidePane(): number {
    const hasBoth = page.pane.isOpen && !page.pane.isSinglePaneWidth();
    return hasBoth && !isOpenedByStudent ? innerWidth - SINGLE_PANE_BELOW_PX - 1 : Number.POSITIVE_INFINITY;
  }

  function applySidebarAutoCollapse(): void {
    const isInTheWay = Number.parseFloat(el.sidebar.style.width) > maxWidthBesidePane();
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
    isOpenedByStudent = collapsed;
    autoCollapsed = false;
    applySidebarCollapsed(!collapsed);
    writeStored(COLLAPSED_KEY, collapsed ? '1' : '0');
  }

  function fitWindow(): void {
    applySidebarWidth(readSidebarWidth());
    makeRoom();
    // If the smaller window would make the sidebar cover the chat, it closes, so that the student can go on typing.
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
        return isOpenedByStudent ? 0 : el.sidebar.getBoundingClientRect().width;
      },
      makeRoom,
    },
    start() {
      applySidebarCollapsed(readStored(COLLAPSED_KEY) === '1');
      fitWindow();
      addEventListener('resize', fitWindow);
      for (const toggle of toggles) toggle.addEventListener('click', toggleSidebar);
      el.chatMain.parentElement?.addEventListener('click', ({ target, currentTarget }) => {
        if (target === currentTarget) uncoverChat(); // a click on the inert chat arrives at its parent
      });
      wireSplitter({
        splitter: el.sidebarSplitter,
        place: () => el.sidebar.getBoundingClientRect().right,
        move(clientX) {
          const width = clientX - el.sidebar.getBoundingClientRect().left;
          applySidebarWidth(Math.min(width, maxWidthBesidePane()));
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
