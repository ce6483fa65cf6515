import type { Needs, PageModule } from '../page';

/**
 * Adapts the title bar to the platform, shows the app's menus if the window has no menu bar, and runs menu actions.
 */
export function createTitleBar(page: Needs<'screen'>): PageModule<object> {
  const { zolt, el } = page;

  async function adaptToPlatform(): Promise<void> {
    const appInfo = await zolt.requestAppInfo().catch(() => undefined); // the title bar then keeps its default look
    if (!appInfo) return;
    document.body.classList.add(`platform-${appInfo.platform}`);
    document.body.classList.toggle('menus-in-page', appInfo.menusInPage === true);
  }

  return {
    verbs: {},
    start() {
      void adaptToPlatform();
      el.titleBarMenus.addEventListener('click', ({ target }) => {
        const button = target instanceof Element ? target.closest<HTMLElement>('[data-submenu]') : null;
        const submenuId = button?.dataset.submenu;
        if (!submenuId) return;
        const { left, bottom } = button.getBoundingClientRect();
        const position = { x: Math.round(left), y: Math.round(bottom) };
        void zolt.popupAppMenu({ submenuId, ...position });
      });
      zolt.onMenuAction((action) => {
        page.screen.show(el.chatScreen); // all menu actions belong to the chat
        if (action === 'new-conversation') el.newConversationBtn.click();
        if (action === 'open-folder') el.openFolderBtn.click();
      });
    },
  };
}
