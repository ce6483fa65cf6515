import type { WorkspaceDirEntry, WorkspaceDirListing } from '@zolt/agent-runtime/protocol/projects';
import { failureText } from '../../failure-text';
import type { Translate } from '../../page';
import { createButton, createPart } from '../../widgets/dom';
import { createIcon } from '../../widgets/icons';

export interface FileTreeOptions {
  t: Translate;
  list(path: string): Promise<WorkspaceDirListing>;
  openFile(path: string): void;
  openInPreview(path: string): void;
  /** Called when the student expands or collapses a folder. */
  onToggle(): void;
}

export interface FileTree {
  /** Renders the entries of a folder. Resolves when its expanded subfolders are rendered, too. */
  fillDir(path: string, depth: number, container: HTMLElement): Promise<void>;
  closeEveryFolder(): void;
}

/** Names to hide in addition to those that the main process hides */
const EXPLORER_ONLY_HIDDEN_NAMES = new Set(['.history', '.zolt-template', '__zolt', '.ds_store']);
const INDENT_PX = 8;
const INDENT_STEP_PX = 14;

export function createFileTree({ t, list, openFile, openInPreview, onToggle }: FileTreeOptions): FileTree {
  const expandedDirs = new Set<string>();

  async function fillDir(path: string, depth: number, container: HTMLElement): Promise<void> {
    let entries: WorkspaceDirEntry[];
    let truncated: boolean;
    try {
      ({ entries, truncated } = await list(path));
    } catch (error) {
      container.replaceChildren(
        createNote(t('filetree.loadFailed', { error: failureText(t, error) }), depth),
      );
      return;
    }
    const filling: Promise<void>[] = [];
    const rows = entries
      .filter(({ name }) => !isExplorerOnlyHidden(name))
      .flatMap((entry) =>
        entry.type === 'dir' ? createFolderRow(entry, depth, filling) : [createFileRow(entry, depth)],
      );
    if (truncated) rows.push(createNote(t('filetree.truncated', { n: entries.length }), depth));
    container.replaceChildren(...(rows.length > 0 ? rows : [createNote(t('filetree.empty'), depth)]));
    await Promise.all(filling);
  }

  function createFolderRow(entry: WorkspaceDirEntry, depth: number, filling: Promise<void>[]): HTMLElement[] {
    const { path } = entry;
    const button = createRowButton(entry, depth, () => {
      if (!expandedDirs.delete(path)) expandedDirs.add(path);
      void show();
      onToggle();
    });
    const children = createPart('div', '');

    function show(): Promise<void> | undefined {
      const isOpen = expandedDirs.has(path);
      button.ariaExpanded = String(isOpen);
      const icon = createIcon(isOpen ? 'folder-open' : 'folder');
      button.replaceChildren(createIcon('chevron'), icon, createPart('span', 'row-title', entry.name));
      children.hidden = !isOpen;
      if (isOpen) return fillDir(path, depth + 1, children);
      children.replaceChildren();
      return undefined;
    }

    const filled = show();
    if (filled) filling.push(filled);
    return [button, children];
  }

  function createFileRow(entry: WorkspaceDirEntry, depth: number): HTMLElement {
    const { name, path } = entry;
    const button = createRowButton(entry, depth, () => openFile(path));
    button.append(createIcon('file'), createPart('span', 'row-title', name));
    if (!/\.html?$/i.test(name)) return button;

    // The preview button is beside the row's button and not inside it, so that each has its own focus and label.
    const row = createPart('div', 'file-row');
    const preview = createButton('icon-button', '', () => openInPreview(path));
    preview.title = t('filetree.openInPreview');
    preview.ariaLabel = t('filetree.openInPreviewNamed', { name });
    preview.dataset.path = path;
    preview.append(createIcon('preview'));
    row.append(button, preview);
    return row;
  }

  return { fillDir, closeEveryFolder: () => expandedDirs.clear() };
}

function createRowButton({ path }: WorkspaceDirEntry, depth: number, onClick: () => void): HTMLButtonElement {
  const button = createButton('list-row', '', onClick);
  button.title = path;
  button.dataset.path = path;
  indent(button, depth);
  return button;
}

function createNote(text: string, depth: number): HTMLElement {
  const note = createPart('p', 'file-note', text);
  indent(note, depth);
  return note;
}

function indent(element: HTMLElement, depth: number): void {
  element.style.paddingInlineStart = `${INDENT_PX + INDENT_STEP_PX * depth}px`;
}

function isExplorerOnlyHidden(name: string): boolean {
  return EXPLORER_ONLY_HIDDEN_NAMES.has(name.toLowerCase());
}
