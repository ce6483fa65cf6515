import type { Needs, PageModule } from './page';

/** The one screen that fills the window: the door, the chat, or what stands in its place. */
export interface Screen {
  /** None until the page knows whether somebody is signed in. */
  readonly shown: HTMLElement | undefined;
  /** While nobody is signed in, only the door shows. */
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
        for (const dialog of document.querySelectorAll('dialog')) dialog.close(); // it shows what was the person's
      }
      // Somebody who is signed in still stays where they are.
      show(shown && shown !== signInScreen ? shown : chatScreen);
    },
  };
}
