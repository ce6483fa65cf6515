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

/** A button that does nothing but what its listener does. */
export function createButton(className: string, text: string, onClick?: () => void): HTMLButtonElement {
  const button = createPart('button', className, text);
  button.type = 'button';
  if (onClick) button.addEventListener('click', onClick);
  return button;
}

/** Writes the attribute only when it changes: the page looks at its previews whenever anything shows or hides. */
export function setHidden(element: HTMLElement, hidden: boolean): void {
  if (element.hidden !== hidden) element.hidden = hidden;
}
