import type { ImportFileItem } from '@zolt/agent-runtime/protocol/projects';
import { failureText } from '../../failure-text';
import type { Needs, PageModule } from '../../page';
import { createPart, setHidden } from '../../widgets/dom';
import { carriesFiles, readBase64 } from '../../widgets/dropped-files';

const MAX_FILES = 50;
const MAX_FILE_BYTES = 30 * 1024 * 1024;
const MAX_TOTAL_BYTES = 150 * 1024 * 1024;
const MEBIBYTE = 1024 * 1024;
const NOTE_MS = 2_600;

/** Adds files to the project when the student drops them on the files drawer. */
export function createFileDrop(page: Needs<'fileViewer' | 'files' | 'place'>): PageModule<object> {
  const { zolt, t, el } = page;
  const overlay = createPart('div', 'drop-overlay');
  const line = createPart('p', '');
  line.role = 'status';
  const mark = createPart('span', 'drop-mark', '⬇');
  mark.ariaHidden = 'true';
  overlay.hidden = true;
  overlay.append(mark, line);
  /** Number of `dragenter` events without a matching `dragleave`. Both also fire for every child of the drawer. */
  let dragDepth = 0;
  let noteTimer: ReturnType<typeof setTimeout> | undefined;
  /** Number of drops whose files are still being added */
  let importCount = 0;
  let imports = Promise.resolve();

  function showOverlay(state: 'hint' | 'busy' | 'note' | 'error', text: string): void {
    overlay.dataset.state = state;
    line.textContent = text;
    setHidden(overlay, false);
  }

  const isOverlayInUse = () => importCount > 0 || noteTimer !== undefined;

  function hideHint(): void {
    if (!isOverlayInUse()) setHidden(overlay, true);
  }

  function flashFilesDropNote(text: string, isError: boolean): void {
    clearTimeout(noteTimer);
    showOverlay(isError ? 'error' : 'note', text);
    noteTimer = setTimeout(() => {
      noteTimer = undefined;
      setHidden(overlay, true);
    }, NOTE_MS);
  }

  function importDroppedFiles(files: readonly File[]): void {
    const { folder } = page.place;
    importCount++;
    imports = imports.then(() => importInto(folder, files)).catch(reportError);
  }

  async function importInto(folder: string | undefined, files: readonly File[]): Promise<void> {
    clearTimeout(noteTimer);
    noteTimer = undefined;
    showOverlay('busy', t('files.dropImporting'));
    const hasMoved = () => folder !== page.place.folder;
    const { taken, leftOut } = chooseFiles(files);
    const { items, unreadable } = await readFiles(taken);
    const isSent = items.length > 0 && !hasMoved(); // after a switch, the files would end up in another project
    const result = isSent
      ? await zolt.importWorkspaceFiles(items).catch(() => undefined) // reported below
      : { imported: [], errors: [] };
    importCount--;
    if (!result) return flashFilesDropNote(t('files.dropFailed'), true);

    const { imported, errors } = result;
    const reasons = [...errors.map((error) => failureText(t, error)), ...unreadable, ...leftOut];
    const [first] = imported;
    const [reason] = reasons;
    if (!first) return flashFilesDropNote(reason ?? t('files.dropFailed'), true);
    const added =
      imported.length === 1
        ? t('files.dropAddedOne', { path: first.path })
        : t('files.dropAddedMany', { n: imported.length });
    const text = reason ? t('files.dropLeftOut', { added, n: reasons.length, reason }) : added;
    flashFilesDropNote(text, reason !== undefined);
    if (hasMoved()) return;
    await page.files.loadFileTree({ silent: true });
    await page.fileViewer.openFile(first.path);
  }

  /**
   * Selects as many files as fit into one request to the main process. `leftOut` has a reason for each rejected file.
   */
  function chooseFiles(files: readonly File[]): { taken: File[]; leftOut: string[] } {
    const taken: File[] = [];
    const leftOut: string[] = [];
    let total = 0;
    for (const file of files) {
      if (file.size > MAX_FILE_BYTES) {
        leftOut.push(t('error.fileTooLarge', { max: MAX_FILE_BYTES / MEBIBYTE }));
      } else if (taken.length === MAX_FILES) leftOut.push(t('files.dropTooMany', { max: MAX_FILES }));
      else if (total + file.size > MAX_TOTAL_BYTES) {
        leftOut.push(t('files.dropTooMuch', { max: MAX_TOTAL_BYTES / MEBIBYTE }));
      } else {
        total += file.size;
        taken.push(file);
      }
    }
    return { taken, leftOut };
  }

  /** Reads the files. Folders, and files that exist only in a cloud drive, are unreadable. */
  async function readFiles(
    files: readonly File[],
  ): Promise<{ items: ImportFileItem[]; unreadable: string[] }> {
    const items: ImportFileItem[] = [];
    const unreadable: string[] = [];
    for (const file of files) {
      const dataBase64 = await readBase64(file).catch(() => undefined);
      if (dataBase64 === undefined) unreadable.push(t('error.fileUnreadable'));
      else items.push({ name: file.name, dataBase64 });
    }
    return { items, unreadable };
  }

  function onDrag(event: DragEvent): void {
    if (!carriesFiles(event)) return;
    event.preventDefault();
    if (event.type === 'dragenter') dragDepth++;
    else if (event.type === 'dragleave') dragDepth = Math.max(0, dragDepth - 1);
    else if (event.type === 'dragover' && event.dataTransfer) event.dataTransfer.dropEffect = 'copy';
    else if (event.type === 'drop') dragDepth = 0;

    if (event.type === 'drop' && event.dataTransfer?.files.length) {
      importDroppedFiles([...event.dataTransfer.files]);
    } else if (dragDepth === 0) hideHint();
    else if (event.type === 'dragenter' && !isOverlayInUse()) showOverlay('hint', t('files.dropHint'));
  }

  /** Ignores files that are dropped outside a drop area. Otherwise the browser would open them in place of the app. */
  function refuseStrayDrop(event: DragEvent): void {
    if (event.defaultPrevented || !carriesFiles(event)) return;
    event.preventDefault();
    if (event.dataTransfer) event.dataTransfer.dropEffect = 'none';
  }

  return {
    verbs: {},
    start() {
      el.filesDrawer.append(overlay);
      for (const type of ['dragenter', 'dragover', 'dragleave', 'drop'] as const) {
        el.filesDrawer.addEventListener(type, onDrag);
      }
      for (const type of ['dragover', 'drop'] as const) addEventListener(type, refuseStrayDrop);
    },
  };
}
