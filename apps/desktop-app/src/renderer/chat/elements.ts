/**
 * Looks up the page's elements by ID and checks that each has the expected class. Failures are
 * gathered in `missing` and thrown as one error at the end, so a single start names all of them.
 * `PageElements` is inferred from the result, so a new entry below extends the type by itself.
 */
export type PageElements = ReturnType<typeof collectElements>;

/** The page's fixed elements, looked up once; their ids are a promise between the markup and the scripts. */
export function collectElements(document: Document) {
  const missing: string[] = [];

  function find<E extends HTMLElement>(id: string, type: new () => E): E {
    const element = document.getElementById(id);
    // `instanceof` is false for `null` too, so this catches both an absent element and one with
    // the wrong tag.
    if (!(element instanceof type)) missing.push(id);
    // The cast may be wrong at this point, but then `missing` is not empty and the element never
    // reaches a caller.
    return element as E;
  }

  const elements = {
    signInScreen: find('sign-in-screen', HTMLElement),
    signInBtn: find('sign-in-btn', HTMLButtonElement),
    chatScreen: find('chat-screen', HTMLElement),
    convTitle: find('conv-title', HTMLElement),
    updatePill: find('update-pill', HTMLButtonElement),
    userMenu: find('user-menu', HTMLElement),
    userTrigger: find('user-trigger', HTMLButtonElement),
    userPopover: find('user-popover', HTMLElement),
    signOutBtn: find('sign-out-btn', HTMLButtonElement),
    status: find('status', HTMLElement),
    chatColumn: find('chat-column', HTMLElement),
    messages: find('messages', HTMLElement),
    emptyState: find('empty-state', HTMLElement),
    jumpLatest: find('jump-latest', HTMLButtonElement),
    turnStatus: find('turn-status', HTMLElement),
    turnStatusText: find('turn-status-text', HTMLElement),
    turnStatusElapsed: find('turn-status-elapsed', HTMLElement),
    turnStatusDetails: find('turn-status-details', HTMLButtonElement),
    turnStatusStop: find('turn-status-stop', HTMLButtonElement),
    chatToast: find('chat-toast', HTMLElement),
    composer: find('composer', HTMLElement),
    input: find('input', HTMLTextAreaElement),
    cancel: find('cancel', HTMLButtonElement),
    send: find('send', HTMLButtonElement),
  };
  if (missing.length > 0) throw new Error(`The page lacks these elements: ${missing.join(', ')}`);
  return elements;
}
