import type { Needs, PageModule } from '../page';

/** The window's own frame, the application's menus on desktops that show none, and what any of them asks for. */
export function createTitleBar(page: Needs<'screen'>): PageModule<object> {
  const { zolt, el } = page;

  async function followPlatform(): Promise<void> {
    const appInfo = await zolt.requestAppInfo().catch(() => undefined); // costs only the platform's own looks
    if (!appInfo) return;
    document.body.classList.add(`platform-${appInfo.platform}`);
    document.body.classList.toggle('menus-in-page', appInfo.menusInPage === true);
  }

  return {
    verbs: {},
    start() {
      void followPlatform();
      el.titleBarMenus.addEventListener('click', ({ target }) => {
        const button = target instanceof Element ? target.closest<HTMLElement>('[data-submenu]') : null;
        const submenuId = button?.dataset.submenu;
        if (!submenuId) return;
        const { left, bottom } = button.getBoundingClientRect();
        const place = { x: Math.round(left), y: Math.round(bottom) };
        void zolt.popupAppMenu({ submenuId, ...place });
      });
      zolt.onMenuAction((action) => {
        page.screen.show(el.chatScreen); // what was asked for happens there
        if (action === 'new-conversation') el.newConversationBtn.click();
        if (action === 'open-folder') el.openFolderBtn.click();
      });
    },
  };
}
