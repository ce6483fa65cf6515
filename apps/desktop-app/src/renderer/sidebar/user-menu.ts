import type { Page, PageModule } from '../page';
import { createPopover } from '../widgets/popover';
import { applyUserIdentity, refreshUserBadge } from './user-identity';

export interface UserMenu {
  setUserPopover(open: boolean): void;
}

export function createUserMenu(page: Page): PageModule<UserMenu> {
  const { zolt } = page;
  const { userMenu, userTrigger, userPopover, signOutBtn, status } = page.el;
  const popover = createPopover({
    container: userMenu,
    button: userTrigger,
    popover: userPopover,
    onOpen: () => page.usage.syncUsage(),
  });

  async function renderStatus(): Promise<void> {
    const appInfo = await zolt.requestAppInfo().catch(() => undefined); // the line then stays empty
    const suffix = page.session.source === 'dev' ? ' · dev' : '';
    status.textContent = appInfo ? `v${appInfo.version}${suffix}` : '';
  }

  return {
    verbs: { setUserPopover: popover.setOpen },
    start() {
      signOutBtn.addEventListener('click', () => {
        popover.setOpen(false);
        void zolt.signOut();
      });
      addEventListener('online', () => {
        if (page.session.signedIn) void refreshUserBadge(page);
      });
    },
    signInChanged() {
      void renderStatus();
      if (page.session.signedIn) void refreshUserBadge(page);
      else applyUserIdentity(page); // the next person's profile takes its time
    },
  };
}
