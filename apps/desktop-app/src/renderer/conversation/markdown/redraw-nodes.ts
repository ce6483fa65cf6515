/**
 * Updates `shown`, the last nodes of `parent`, to look like `fresh`, and returns the resulting nodes. Equal nodes stay
 * in the page, so that the student's selection survives while a text grows.
 */
export function redrawNodes(parent: Node, shown: ChildNode[], fresh: ChildNode[]): ChildNode[] {
  for (const node of shown.slice(fresh.length)) node.remove();
  return fresh.map((node, index) => {
    const old = shown[index];
    if (!old) return parent.appendChild(node);
    if (updateInPlace(old, node)) return old;
    old.replaceWith(node);
    return node;
  });
}

function updateInPlace(old: ChildNode, fresh: ChildNode): boolean {
  if (old.isEqualNode(fresh)) return true;
  if (old instanceof Text && fresh instanceof Text) {
    const hasGrown = fresh.data.startsWith(old.data);
    if (hasGrown) old.appendData(fresh.data.slice(old.data.length));
    return hasGrown;
  }
  if (!old.cloneNode().isEqualNode(fresh.cloneNode())) return false;
  // A button may show a temporary label, such as "Copied", which has to stay.
  if (!(old instanceof HTMLButtonElement)) redrawNodes(old, [...old.childNodes], [...fresh.childNodes]);
  return true;
}
