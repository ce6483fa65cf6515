import type { Needs, PageModule } from './page';

/**
 * The Escape key closes one thing with each press, the nearest first. If nothing is left to close, it stops the turn.
 * Menus and dialogs handle the key first. Inside the student's page, the key belongs to that page.
 */
export function createEscapeKey(
  page: Needs<'composer' | 'conversation' | 'pane' | 'picker' | 'queue' | 'screen' | 'sidebarLayout'>,
): PageModule<object> {
  const { el } = page;
  /**
   * Whether this key press has ended a composition. Some systems then send a second `keydown`, which must do nothing.
   */
  let wasComposing = false;

  function noteComposition({ isComposing }: KeyboardEvent): void {
    wasComposing ||= isComposing;
  }

  function onKeyDown(event: KeyboardEvent): void {
    if (event.key !== 'Escape' || event.repeat || event.defaultPrevented || wasComposing) return;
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
      addEventListener('keydown', noteComposition, { capture: true });
      addEventListener('keyup', () => {
        wasComposing = false;
      });
      addEventListener('keydown', onKeyDown);
    },
  };
}
