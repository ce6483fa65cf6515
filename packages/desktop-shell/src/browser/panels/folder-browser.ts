import { mkdir, readdir, stat } from 'node:fs/promises';
import { homedir } from 'node:os';
import { basename, dirname, join } from 'node:path';
import type { ShellLook } from '../../look';
import type { FolderPicker } from '../../shell';
import { folderPickerHtml, panelCss } from './panel-html';
import type { AskPerson } from './panel-queue';

/** Lets the user browse the folders of this computer, starting with the home folder. */
export async function browseFolders(
  ask: AskPerson,
  { title, buttonLabel }: FolderPicker,
  look: ShellLook,
): Promise<string | null> {
  const css = panelCss(look);
  let path = homedir();
  let problem: string | undefined;

  for (;;) {
    const folders = await listFolders(path);
    if (!folders) problem = look.textOf('folder.unreadable');
    const page = {
      title,
      buttonLabel: buttonLabel ?? look.textOf('choose'),
      path,
      folders: folders ?? [],
      canGoUp: dirname(path) !== path,
      ...(problem && { problem }),
    };
    const { button, fields } = await ask({ html: folderPickerHtml(page, look.textOf), css });
    problem = undefined;
    if (button === '') return null;
    if (button === 'choose') return path;
    if (button === 'up') path = dirname(path);
    else if (button === 'new') {
      const made = await makeFolder(path, fields.name?.trim() ?? '');
      if (made) path = made;
      else problem = look.textOf('folder.notMade');
    } else path = join(path, folders?.[Number(button)] ?? '');
  }
}

/** Returns the names of subfolders that are not hidden, including links to folders. Null if `path` cannot be read. */
async function listFolders(path: string): Promise<string[] | null> {
  const entries = await readdir(path, { withFileTypes: true }).catch(() => null);
  if (!entries) return null;
  const isFolder = async (name: string) => (await stat(join(path, name)).catch(() => null))?.isDirectory();
  const names: string[] = [];
  for (const entry of entries) {
    if (entry.name.startsWith('.')) continue;
    if (entry.isDirectory() || (entry.isSymbolicLink() && (await isFolder(entry.name))))
      names.push(entry.name);
  }
  return names.sort((one, other) => one.localeCompare(other));
}

/** Creates a folder and returns its path. Null if the name is invalid, or if the folder cannot be created. */
async function makeFolder(parent: string, name: string): Promise<string | null> {
  if (name === '' || name.startsWith('.') || basename(name) !== name) return null;
  const path = join(parent, name);
  return mkdir(path).then(
    () => path,
    () => null,
  );
}
