import type { Find } from '../elements';

export const headerElements = (find: Find) => ({
  convTitle: find('conv-title', HTMLElement),
  updatePill: find('update-pill', HTMLButtonElement),
  headerMenu: find('header-menu', HTMLElement),
  headerMore: find('header-more', HTMLButtonElement),
  headerMenuPopover: find('header-menu-popover', HTMLElement),
  headerStopMission: find('header-stop-mission', HTMLButtonElement),
  headerSettings: find('header-settings', HTMLButtonElement),
});
