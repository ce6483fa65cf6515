import type { Find } from '../elements';

export const headerElements = (find: Find) => ({
  convTitle: find('conv-title', HTMLElement),
  updatePill: find('update-pill', HTMLButtonElement),
  userMenu: find('user-menu', HTMLElement),
  userTrigger: find('user-trigger', HTMLButtonElement),
  userPopover: find('user-popover', HTMLElement),
  signOutBtn: find('sign-out-btn', HTMLButtonElement),
  status: find('status', HTMLElement),
});
