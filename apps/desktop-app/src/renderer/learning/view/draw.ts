/** What tells one control of the learning views from another. */
const CONTROL_ATTRIBUTES = [
  'data-learning-action',
  'data-project-id',
  'data-mission-id',
  'data-space-id',
  'data-replay',
  'data-mission-answer',
];

/** Whether a fold is open, and the size that a text box was pulled to. */
const STUDENTS_OWN = new Set(['open', 'style']);

/**
 * Makes the host show the markup, and leaves alone whatever shows already: what the student types, has selected,
 * opened or scrolled is not disturbed by a change beside it.
 */
export function drawInto(host: HTMLElement, markup: string): void {
  const focused = host.contains(document.activeElement) ? controlOf(document.activeElement) : undefined;
  const drawing = document.createElement('template');
  drawing.innerHTML = markup;
  matchChildren(host, drawing.content);
  if (focused && !focused.isConnected) findSuccessor(host, focused)?.focus({ preventScroll: true });
}

export function controlOf(target: EventTarget | null): HTMLElement | undefined {
  return (target instanceof Element && target.closest<HTMLElement>('[data-learning-action]')) || undefined;
}

/**
 * The filled button leads on, so what leads on now takes its place. For another control it is the one that does the
 * same, if possible about the same things.
 */
function findSuccessor(host: HTMLElement, gone: HTMLElement): HTMLElement | undefined {
  const next = gone.matches('.primary') && host.querySelector<HTMLElement>('.primary');
  if (next) return next;
  const action = gone.dataset.learningAction;
  const controls = [...host.querySelectorAll<HTMLElement>(`[data-learning-action="${action}"]`)];
  return controls.find((control) => isAlike(control, gone)) ?? controls[0];
}

function matchChildren(shown: ParentNode & Node, drawn: ParentNode & Node): void {
  let place = shown.firstChild;
  for (const next of [...drawn.childNodes]) {
    const kept = findKept(place, next);
    while (place && kept && place !== kept) place = removeAndGoOn(place);
    if (kept) matchNode(kept, next);
    else shown.insertBefore(next, place);
    place = kept ? kept.nextSibling : place;
  }
  while (place) place = removeAndGoOn(place);
}

function findKept(place: ChildNode | null, next: ChildNode): ChildNode | undefined {
  // Text has no name to be found by further on.
  if (!(next instanceof Element)) return place?.nodeType === next.nodeType ? place : undefined;
  for (let shown = place; shown; shown = shown.nextSibling) {
    const isSamePart =
      shown instanceof Element &&
      shown.nodeName === next.nodeName &&
      shown.classList[0] === next.classList[0] &&
      isAlike(shown, next);
    if (isSamePart) return shown;
  }
  return undefined;
}

const isAlike = (a: Element, b: Element) =>
  CONTROL_ATTRIBUTES.every((name) => a.getAttribute(name) === b.getAttribute(name));

function removeAndGoOn(node: ChildNode): ChildNode | null {
  const { nextSibling } = node;
  node.remove();
  return nextSibling;
}

function matchNode(shown: ChildNode, drawn: ChildNode): void {
  if (!(shown instanceof Element && drawn instanceof Element)) {
    if (shown.nodeValue !== drawn.nodeValue) shown.nodeValue = drawn.nodeValue;
    return;
  }
  matchAttributes(shown, drawn);
  if (shown instanceof HTMLTextAreaElement && drawn instanceof HTMLTextAreaElement) {
    if (shown.value !== drawn.value) shown.value = drawn.value;
  } else {
    matchChildren(shown, drawn);
  }
}

function matchAttributes(shown: Element, drawn: Element): void {
  for (const name of shown.getAttributeNames()) {
    if (!drawn.hasAttribute(name) && !STUDENTS_OWN.has(name)) shown.removeAttribute(name);
  }
  for (const { name, value } of drawn.attributes) {
    if (shown.getAttribute(name) !== value) shown.setAttribute(name, value);
  }
}
