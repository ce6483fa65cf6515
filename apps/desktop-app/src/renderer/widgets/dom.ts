export function createPart<Tag extends keyof HTMLElementTagNameMap>(
  tag: Tag,
  className: string,
  text = '',
): HTMLElementTagNameMap[Tag] {
  const part = document.createElement(tag);
  part.className = className;
  part.textContent = text;
  return part;
}

/** Creates a button that never submits a form. */
export function createButton(className: string, text: string, onClick?: () => void): HTMLButtonElement {
  const button = createPart('button', className, text);
  button.type = 'button';
  if (onClick) button.addEventListener('click', onClick);
  return button;
}

/** Writes the attribute only if it changes. A repeated write may trigger the observer that repositions the preview. */
export function setHidden(element: HTMLElement, hidden: boolean): void {
  if (element.hidden !== hidden) element.hidden = hidden;
}
