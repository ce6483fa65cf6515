import type { Page, PageModule } from '../page';

/** The application's menus, on desktops that show none themselves, and what any of them asks the page to do. */
export function createTitleBar({ zolt, el }: Page): PageModule<object> {
  return {
    verbs: {},
    start() {
      el.titleBarMenus.addEventListener('click', ({ target }) => {
        const button = target instanceof Element ? target.closest<HTMLElement>('[data-submenu]') : null;
        const submenuId = button?.dataset.submenu;
        if (!submenuId) return;
        const { left, bottom } = button.getBoundingClientRect();
        const place = { x: Math.round(left), y: Math.round(bottom) };
        void zolt.popupAppMenu({ submenuId, ...place });
      });
      zolt.onMenuAction((action) => {
        if (action === 'new-conversation') el.newConversationBtn.click();
        if (action === 'open-folder') el.openFolderBtn.click();
      });
    },
  };
}
