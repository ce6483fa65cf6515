import type { Page, PageModule } from '../page';
import { createPopover } from '../popover';
import { applyUserIdentity, refreshUserBadge } from './user-identity';

export interface UserMenu {
  setUserPopover(open: boolean): void;
}

export function createUserMenu(page: Page): PageModule<UserMenu> {
  const { userMenu, userTrigger, userPopover } = page.el;
  const popover = createPopover({
    container: userMenu,
    button: userTrigger,
    popover: userPopover,
    onOpen: () => page.usage.syncUsage(),
  });
  return {
    verbs: { setUserPopover: popover.setOpen },
    start() {
      addEventListener('online', () => {
        if (page.session.signedIn) void refreshUserBadge(page);
      });
    },
    signInChanged() {
      if (page.session.signedIn) void refreshUserBadge(page);
      else applyUserIdentity(page); // the next person's profile takes its time
    },
  };
}
