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
