import type { Find } from '../elements';

export const sidebarElements = (find: Find) => ({
  titleBarSidebarToggle: find('title-bar-sidebar-toggle', HTMLButtonElement),
  titleBarMenus: find('title-bar-menus', HTMLElement),
  sidebarToggle: find('sidebar-toggle', HTMLButtonElement),
  sidebar: find('sidebar', HTMLElement),
  sidebarSplitter: find('sidebar-splitter', HTMLElement),
  chatMain: find('chat-main', HTMLElement),
  newConversationBtn: find('new-conversation-btn', HTMLButtonElement),
  conversationList: find('conversation-list', HTMLElement),
  convTabs: find('conv-tabs', HTMLElement),
  userMenu: find('user-menu', HTMLElement),
  userTrigger: find('user-trigger', HTMLButtonElement),
  userBadge: find('user-badge', HTMLElement),
  userLabel: find('user-label', HTMLElement),
  userPopover: find('user-popover', HTMLElement),
  userPopoverBadge: find('user-popover-badge', HTMLElement),
  userPopoverName: find('user-popover-name', HTMLElement),
  userPopoverSub: find('user-popover-sub', HTMLElement),
  signOutBtn: find('sign-out-btn', HTMLButtonElement),
  status: find('status', HTMLElement),
});
