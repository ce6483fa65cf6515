/** Attributes that identify a control of the course. */
const CONTROL_ATTRIBUTES = [
  'data-learning-action',
  'data-project-id',
  'data-mission-id',
  'data-space-id',
  'data-replay',
  'data-mission-answer',
];

/** Attributes that change when the student opens a `<details>` or resizes a text box. A redraw keeps them. */
const STUDENT_ATTRIBUTES = new Set(['open', 'style']);

/**
 * Shows the markup in the host by changing only what differs. This does not disturb typing, text selections, the focus,
 * scroll positions or open `<details>`.
 */
export function drawInto(host: HTMLElement, markup: string): void {
  const focused = host.contains(document.activeElement) ? controlOf(document.activeElement) : undefined;
  const drawing = document.createElement('template');
  drawing.innerHTML = markup;
  patchChildren(host, drawing.content);
  if (focused && !focused.isConnected) findSuccessor(host, focused)?.focus({ preventScroll: true });
}

export function controlOf(target: EventTarget | null): HTMLElement | undefined {
  return (target instanceof Element && target.closest<HTMLElement>('[data-learning-action]')) || undefined;
}

/**
 * Finds the control to focus after the focused one was removed. A primary button is replaced by the new primary button,
 * any other control by one with the same action.
 */
function findSuccessor(host: HTMLElement, gone: HTMLElement): HTMLElement | undefined {
  const next = gone.matches('.primary') && host.querySelector<HTMLElement>('.primary');
  if (next) return next;
  const action = gone.dataset.learningAction;
  const controls = [...host.querySelectorAll<HTMLElement>(`[data-learning-action="${action}"]`)];
  return controls.find((control) => isSameControl(control, gone)) ?? controls[0];
}

function patchChildren(shown: ParentNode & Node, drawn: ParentNode & Node): void {
  let cursor = shown.firstChild;
  for (const next of [...drawn.childNodes]) {
    const match = findMatch(cursor, next);
    while (cursor && match && cursor !== match) cursor = removeAndAdvance(cursor);
    if (match) patchNode(match, next);
    else shown.insertBefore(next, cursor);
    cursor = match ? match.nextSibling : cursor;
  }
  while (cursor) cursor = removeAndAdvance(cursor);
}

function findMatch(cursor: ChildNode | null, next: ChildNode): ChildNode | undefined {
  // Text nodes have no attributes to compare, so they only match at the same position.
  if (!(next instanceof Element)) return cursor?.nodeType === next.nodeType ? cursor : undefined;
  for (let shown = cursor; shown; shown = shown.nextSibling) {
    const isSamePart =
      shown instanceof Element &&
      shown.nodeName === next.nodeName &&
      shown.classList[0] === next.classList[0] &&
      isSameControl(shown, next);
    if (isSamePart) return shown;
  }
  return undefined;
}

const isSameControl = (a: Element, b: Element) =>
  CONTROL_ATTRIBUTES.every((name) => a.getAttribute(name) === b.getAttribute(name));

function removeAndAdvance(node: ChildNode): ChildNode | null {
  const { nextSibling } = node;
  node.remove();
  return nextSibling;
}

function patchNode(shown: ChildNode, drawn: ChildNode): void {
  if (!(shown instanceof Element && drawn instanceof Element)) {
    if (shown.nodeValue !== drawn.nodeValue) shown.nodeValue = drawn.nodeValue;
    return;
  }
  patchAttributes(shown, drawn);
  if (shown instanceof HTMLTextAreaElement && drawn instanceof HTMLTextAreaElement) {
    if (shown.value !== drawn.value) shown.value = drawn.value;
  } else {
    patchChildren(shown, drawn);
  }
}

function patchAttributes(shown: Element, drawn: Element): void {
  for (const name of shown.getAttributeNames()) {
    if (!drawn.hasAttribute(name) && !STUDENT_ATTRIBUTES.has(name)) shown.removeAttribute(name);
  }
  for (const { name, value } of drawn.attributes) {
    if (shown.getAttribute(name) !== value) shown.setAttribute(name, value);
  }
}
