import type { ShellLook } from '../../look';
import type { MessageBox } from '../../shell';

export type MenuLine = 'separator' | { label: string; accelerator?: string };

/** What a folder picker shows. */
export interface FolderPage {
  title: string;
  buttonLabel: string;
  path: string;
  /** Names of the folders in `path`. */
  folders: readonly string[];
  canGoUp: boolean;
  /** Why the last action failed. */
  problem?: string;
}

export function messageBoxHtml(box: MessageBox): string {
  const buttons = box.buttons.map((label, index) => {
    const isDefault = index === box.defaultButton;
    return `<button value="${index}"${isDefault ? ' class="main" autofocus' : ''}>${escapeHtml(label)}</button>`;
  });
  // The cancel button always comes first.
  if (box.cancelButton !== undefined) buttons.unshift(...buttons.splice(box.cancelButton, 1));
  const checkbox = box.checkbox
    ? `<label><input type="checkbox" name="checkbox">${escapeHtml(box.checkbox)}</label>`
    : '';
  return `${enterButton(`${box.defaultButton}`)}
    ${box.title ? `<p class="title">${escapeHtml(box.title)}</p>` : ''}
    <h1>${escapeHtml(box.message)}</h1>
    ${box.detail ? `<p class="detail">${escapeHtml(box.detail)}</p>` : ''}
    ${checkbox}
    <footer>${buttons.join('')}</footer>`;
}

/** The value of a button is "up", "new", "choose", the index of a folder, or empty for Cancel. */
export function folderPickerHtml(page: FolderPage, textOf: ShellLook['textOf']): string {
  const folders = page.folders.map(
    (name, index) => `<button class="item" value="${index}">${escapeHtml(name)}</button>`,
  );
  const empty = `<p class="muted">${escapeHtml(textOf('folder.none'))}</p>`;
  return `${enterButton('new')}<h1>${escapeHtml(page.title)}</h1>
    <p class="path"><button value="up"${page.canGoUp ? '' : ' disabled'}>${escapeHtml(textOf('folder.parent'))}</button>
      <output>${escapeHtml(page.path)}</output></p>
    <div class="list">${folders.join('') || empty}</div>
    <p class="path"><input name="name" aria-label="${escapeHtml(textOf('folder.newName'))}"
        placeholder="${escapeHtml(textOf('folder.newName'))}" autocomplete="off">
      <button value="new">${escapeHtml(textOf('folder.new'))}</button></p>
    ${page.problem ? `<p role="alert">${escapeHtml(page.problem)}</p>` : ''}
    <footer><button value="">${escapeHtml(textOf('cancel'))}</button>
      <button value="choose" class="main" autofocus>${escapeHtml(page.buttonLabel)}</button></footer>`;
}

/** The value of an item's button is its index in `lines`. */
export function menuHtml(lines: readonly MenuLine[]): string {
  const items = lines.map((line, index) => {
    if (line === 'separator') return '<hr>';
    const key = line.accelerator ? `<kbd>${escapeHtml(line.accelerator)}</kbd>` : '';
    return `<button class="item" role="menuitem" value="${index}">${escapeHtml(line.label)}${key}</button>`;
  });
  return `<div role="menu">${items.join('')}</div>`;
}

/** Returns a hidden button for the start of a form: pressing Enter in a field clicks the form's first button. */
function enterButton(value: string): string {
  return `<button value="${value}" hidden></button>`;
}

export function panelCss(look: ShellLook): string {
  return `
    dialog { width: 440px; max-width: calc(100vw - 32px); max-height: calc(100vh - 32px); padding: 20px;
      box-sizing: border-box; overflow: auto; scrollbar-width: thin; border: 1px solid ${look.line}; border-radius: 12px;
      background: ${look.surface}; color: ${look.text}; box-shadow: ${look.shadow};
      font: 15px/1.6 ${look.font}; word-break: keep-all; overflow-wrap: anywhere; }
    dialog::backdrop { background: rgb(0 0 0 / 40%); }
    h1, p { margin: 0 0 12px; font-size: inherit; }
    h1 { font-size: 17px; line-height: 1.5; }
    .title, .muted, output { color: ${look.mutedText}; }
    .title { margin-bottom: 4px; font-size: 13px; }
    .detail { white-space: pre-wrap; }
    label { display: flex; gap: 8px; align-items: baseline; margin-bottom: 12px; }
    footer { display: flex; flex-wrap: wrap; justify-content: flex-end; gap: 8px; margin-top: 20px; }
    button, input:not([type]) { box-sizing: border-box; padding: 6px 16px; border: 1px solid ${look.line};
      border-radius: 8px; background: none; color: inherit; font: inherit; }
    button:hover { background: ${look.raisedSurface}; }
    [hidden] { display: none; }
    button:disabled { color: ${look.mutedText}; background: none; }
    button.main { border-color: transparent; background: ${look.accent}; color: ${look.onAccent}; font-weight: 600; }
    :focus-visible { outline: 2px solid ${look.focusRing}; outline-offset: 2px; }
    input:not([type]) { min-width: 0; flex: 1; border-color: ${look.strongLine}; }
    .path { display: flex; align-items: center; gap: 8px; }
    .list { height: clamp(110px, 100vh - 310px, 240px); margin-bottom: 12px; overflow: auto; border: 1px solid ${look.line}; border-radius: 8px; }
    .list .muted { padding: 8px 12px; }
    .item { display: flex; width: 100%; gap: 24px; align-items: baseline; justify-content: space-between; padding: 6px 12px; border: 0;
      text-align: start; }
    .item:focus-visible { outline-offset: -2px; }
    kbd { color: ${look.mutedText}; font: inherit; font-size: 13px; }
    hr { margin: 4px 12px; border: 0; border-top: 1px solid ${look.line}; }`;
}

/** Makes the panel as small as its menu, and does not darken the page. */
export function menuCss(look: ShellLook): string {
  return `${panelCss(look)}
    dialog { width: max-content; min-width: 180px; padding: 4px; }
    dialog::backdrop { background: none; }`;
}

function escapeHtml(text: string): string {
  const entities: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;' };
  return text.replace(/[&<>"]/g, (character) => entities[character] ?? character);
}
