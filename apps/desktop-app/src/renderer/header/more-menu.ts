import type { PageBase, PageModule } from '../page';
import { createMenu } from '../widgets/menu';

/** The menu at the end of the header. The modules that its items belong to handle the clicks. */
export interface MoreMenu {
  setHeaderMenu(open: boolean): void;
}

export function createMoreMenu({ el }: PageBase): PageModule<MoreMenu> {
  const menu = createMenu({ container: el.headerMenu, button: el.headerMore, menu: el.headerMenuPopover });
  return {
    verbs: { setHeaderMenu: menu.setOpen },
    start() {
      // Closes the menu first, so that a dialog which the item opens can return the focus to the menu's button.
      const close = ({ target }: Event) => {
        if (target instanceof Element && target.closest('[role="menuitem"]')) menu.setOpen(false);
      };
      el.headerMenuPopover.addEventListener('click', close, { capture: true });
    },
  };
}
