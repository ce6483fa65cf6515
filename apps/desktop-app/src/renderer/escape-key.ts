import type { Needs, PageModule } from './page';

/**
 * The Escape key closes what is nearest, one thing with each press; only when nothing is left to close, it stops the
 * turn. Menus and dialogs meet the key first. Inside the student's page it belongs to that page.
 */
export function createEscapeKey(
  page: Needs<'composer' | 'conversation' | 'pane' | 'picker' | 'queue' | 'screen' | 'sidebarLayout'>,
): PageModule<object> {
  const { el } = page;
  /** The press has ended a syllable that was being composed; some systems send it once more after that. */
  let isOfInputMethod = false;

  function noteInputMethod({ isComposing }: KeyboardEvent): void {
    isOfInputMethod ||= isComposing;
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || event.repeat || event.defaultPrevented || isOfInputMethod) return;
    const isInDialog =
      !document.body.contains(event.target as Node) || document.querySelector('dialog[open]');
    if (isInDialog || page.screen.shown !== el.chatScreen) return;
    event.preventDefault();
    closeNearest();
  }

  function closeNearest(): void {
    if (page.picker.isPicking) page.picker.togglePickMode();
    else if (page.sidebarLayout.coversChat) page.sidebarLayout.uncoverChat();
    else if (el.chatColumn.hidden) {
      page.pane.uncoverChat();
      page.composer.focus();
    } else if (page.conversation.inflight) page.queue.stopTurn();
  }

  return {
    verbs: {},
    start() {
      addEventListener('keydown', noteInputMethod, { capture: true });
      addEventListener('keyup', () => {
        isOfInputMethod = false;
      });
      addEventListener('keydown', onKeyDown);
    },
  };
}
