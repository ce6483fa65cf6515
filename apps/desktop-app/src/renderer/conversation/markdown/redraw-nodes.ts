/**
 * Makes the last nodes of `parent`, those in `shown`, look like `fresh`, and gives the nodes that stand there
 * then. What is equal stays, so a text that grows keeps what the student has selected in it.
 */
export function redrawNodes(parent: Node, shown: ChildNode[], fresh: ChildNode[]): ChildNode[] {
  for (const node of shown.slice(fresh.length)) node.remove();
  return fresh.map((node, index) => {
    const old = shown[index];
    if (!old) return parent.appendChild(node);
    if (keeps(old, node)) return old;
    old.replaceWith(node);
    return node;
  });
}

function keeps(old: ChildNode, fresh: ChildNode): boolean {
  if (old.isEqualNode(fresh)) return true;
  if (old instanceof Text && fresh instanceof Text) {
    const hasGrown = fresh.data.startsWith(old.data);
    if (hasGrown) old.appendData(fresh.data.slice(old.data.length));
    return hasGrown;
  }
  if (!old.cloneNode().isEqualNode(fresh.cloneNode())) return false;
  // The label of a button tells for a moment what its press has done.
  if (!(old instanceof HTMLButtonElement)) redrawNodes(old, [...old.childNodes], [...fresh.childNodes]);
  return true;
}
