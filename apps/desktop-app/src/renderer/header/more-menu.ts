import type { PageBase, PageModule } from '../page';
import { createMenu } from '../widgets/menu';

/** The menu at the end of the header; what its items do is said by those whom they concern. */
export interface MoreMenu {
  setHeaderMenu(open: boolean): void;
}

export function createMoreMenu({ el }: PageBase): PageModule<MoreMenu> {
  const menu = createMenu({ container: el.headerMenu, button: el.headerMore, menu: el.headerMenuPopover });
  return {
    verbs: { setHeaderMenu: menu.setOpen },
    start() {
      // Closes first, so that a dialog which the item opens can give the focus back to the menu's button.
      const close = ({ target }: Event) => {
        if (target instanceof Element && target.closest('[role="menuitem"]')) menu.setOpen(false);
      };
      el.headerMenuPopover.addEventListener('click', close, { capture: true });
    },
  };
}
