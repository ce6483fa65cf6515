import { createMenu } from '../menu';
import type { Page, PageModule } from '../page';

/** The menu at the end of the header; what its items do is said by those whom they concern. */
export interface MoreMenu {
  setHeaderMenu(open: boolean): void;
}

export function createMoreMenu({ el }: Page): PageModule<MoreMenu> {
  const menu = createMenu({ container: el.headerMenu, button: el.headerMore, menu: el.headerMenuPopover });
  return {
    verbs: { setHeaderMenu: menu.setOpen },
    start() {
      el.headerMenuPopover.addEventListener('click', ({ target }) => {
        if (target instanceof Element && target.closest('[role="menuitem"]')) menu.setOpen(false);
      });
    },
  };
}
