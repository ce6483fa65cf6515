import type { Page, PageModule } from '../page';
import { closeOnOutsideClick } from '../popover';
import { refreshUserBadge } from './user-identity';

export interface UserMenu {
  setUserPopover(open: boolean): void;
}

export function createUserMenu(page: Page): PageModule<UserMenu> {
  const { el } = page;

  function setUserPopover(open: boolean): void {
    el.userPopover.hidden = !open;
    el.userTrigger.setAttribute('aria-expanded', String(open));
  }

  return {
    verbs: { setUserPopover },
    start() {
      el.userTrigger.addEventListener('click', () => {
        const isOpen = !el.userPopover.hidden;
        setUserPopover(!isOpen);
      });
      el.userMenu.addEventListener('keydown', (event) => {
        if (event.key !== 'Escape' || el.userPopover.hidden) return;
        setUserPopover(false);
        el.userTrigger.focus();
      });
      closeOnOutsideClick(el.userMenu, () => setUserPopover(false));
    },
    signInChanged() {
      if (page.session.signedIn) void refreshUserBadge(page);
    },
  };
}
