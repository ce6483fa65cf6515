/**
 * Makes reloads work as in a browser tab. F5 reloads this page, not the whole window, and the page's own router cannot
 * keep the old page. Runs in the page, which receives only the source code of this function.
 */
export function reloadAsInTab(): void {
  let page = window; // differs from `window` in a frame inside the page
  while (page.parent !== window.top) page = page.parent;

  if (page === window) {
    window.navigation.addEventListener('navigate', (event) => {
      if (event.navigationType === 'reload') event.stopImmediatePropagation();
    });
  }
  window.addEventListener(
    'keydown',
    (event) => {
      const isReload = event.key === 'F5' || ((event.ctrlKey || event.metaKey) && event.code === 'KeyR');
      if (!isReload || !event.isTrusted) return;
      event.preventDefault();
      page.location.reload();
    },
    true,
  );
}

// The parts of the DOM that the function uses: this module is compiled for the main process, without DOM types.
declare const window: PageWindow;

interface PageWindow {
  parent: PageWindow;
  top: PageWindow;
  location: { reload(): void };
  navigation: { addEventListener(type: 'navigate', listener: (event: NavigateEvent) => void): void };
  addEventListener(type: 'keydown', listener: (event: KeyEvent) => void, isFirst: true): void;
}

interface NavigateEvent {
  navigationType: string;
  stopImmediatePropagation(): void;
}

interface KeyEvent {
  key: string;
  code: string;
  ctrlKey: boolean;
  metaKey: boolean;
  isTrusted: boolean;
  preventDefault(): void;
}
