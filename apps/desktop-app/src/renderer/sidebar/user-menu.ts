import type { Needs, PageModule } from '../page';
import { createPopover } from '../widgets/popover';
import { applyUserIdentity, refreshUserBadge } from './user-identity';

export interface UserMenu {
  setUserPopover(open: boolean): void;
}

export function createUserMenu(page: Needs<'session' | 'usage'>): PageModule<UserMenu> {
  const { zolt } = page;
  const { userMenu, userTrigger, userPopover, userLabel, signOutBtn, status } = page.el;
  const popover = createPopover({
    container: userMenu,
    button: userTrigger,
    popover: userPopover,
    onOpen() {
      loadMissingName();
      page.usage.syncUsage();
    },
  });

  /** Loads the name if it is missing. A known name is kept, because a failed request would remove it. */
  function loadMissingName(): void {
    const isKnown = userLabel.textContent !== page.t('user.fallbackName');
    if (page.session.signedIn && !isKnown) void refreshUserBadge(page);
  }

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
      addEventListener('online', loadMissingName);
    },
    signInChanged() {
      void renderStatus();
      if (page.session.signedIn) void refreshUserBadge(page);
      else applyUserIdentity(page); // removes the name before the next profile has loaded
    },
  };
}
