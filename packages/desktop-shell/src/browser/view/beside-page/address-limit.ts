/**
 * Keeps a page from addresses that would keep the browser, and so the window, busy for seconds; and from `data:`
 * addresses, which a window of its own would not show either. Its text travels to the page.
 */
export function limitAddresses(): void {
  const MAX_LENGTH = 100_000;
  const isInsidePage = window.parent !== window.top;

  window.navigation.addEventListener('navigate', (event) => {
    const { url } = event.destination;
    const isRefused = url.startsWith('data:') ? !isInsidePage : url.length > MAX_LENGTH;
    if (!isRefused || !event.cancelable) return;
    event.preventDefault();
    console.error(`This address cannot be opened here: ${url.slice(0, 100)}`);
  });
}

// What it uses of the page; this module is compiled for the main process, which knows no pages.
declare const window: {
  parent: unknown;
  top: unknown;
  navigation: { addEventListener(type: 'navigate', listener: (event: NavigateEvent) => void): void };
};

interface NavigateEvent {
  cancelable: boolean;
  destination: { url: string };
  preventDefault(): void;
}
