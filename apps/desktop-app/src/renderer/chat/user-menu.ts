import { closeOnOutsideClick } from '../popover';
import type { Make } from './page';

export const createUserMenu: Make<'userMenu'> = ({ el }) => {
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
  };
};
