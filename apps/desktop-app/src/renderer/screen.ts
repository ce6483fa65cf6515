import type { Needs, PageModule } from './page';

/** Shows one screen at a time: the sign-in screen, the chat, or a screen that replaces the chat. */
export interface Screen {
  /** Undefined until the page knows whether a student is signed in. */
  readonly shown: HTMLElement | undefined;
  /** Shows `screen`, or the sign-in screen while no student is signed in. */
  show(screen: HTMLElement): void;
}

export function createScreen(page: Needs<'session'>): PageModule<Screen> {
  const { signInScreen, chatScreen } = page.el;
  let shown: HTMLElement | undefined;

  function show(screen: HTMLElement): void {
    const next = page.session.signedIn ? screen : signInScreen;
    if (next === shown) return;
    if (shown) shown.hidden = true;
    next.hidden = false;
    shown = next;
  }

  return {
    verbs: {
      get shown() {
        return shown;
      },
      show,
    },
    signInChanged() {
      if (!page.session.signedIn) {
        // Dialogs may show data of the student who has signed out.
        for (const dialog of document.querySelectorAll('dialog')) dialog.close();
      }
      // A student who is still signed in stays on the current screen.
      show(shown && shown !== signInScreen ? shown : chatScreen);
    },
  };
}
