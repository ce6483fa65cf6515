/**
 * Blocks navigation to very long URLs, which would make the whole window hang for seconds. Also blocks `data:` URLs, as
 * browsers do outside of frames. Runs in the page, which receives only the source code of this function.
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

// The parts of the DOM that the function uses: this module is compiled for the main process, without DOM types.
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
