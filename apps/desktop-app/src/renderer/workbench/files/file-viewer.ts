import type { WorkspaceFileView } from '@zolt/agent-runtime/protocol/projects';
import { failureText } from '../../failure-text';
import type { Needs, PageModule } from '../../page';
import { createPart, setHidden } from '../../widgets/dom';
import { langFromPath } from './file-language';

/** Shows one file, read-only, in place of the tree. */
export interface FileViewer {
  /** Undefined while the tree is shown. */
  readonly openFilePath: string | undefined;
  /** With `silent`, the old content stays visible until the file is read. */
  openFile(path: string, options?: { silent?: boolean }): Promise<void>;
  closeViewer(): void;
}

export function createFileViewer(page: Needs<'files'>): PageModule<FileViewer> {
  const { zolt, t, el } = page;
  const code = el.fileViewerCode;
  const scroller = code.parentElement ?? code;
  let openFilePath: string | undefined;
  /** Number of the newest read. Older reads must not render their files. */
  let viewerToken = 0;
  let drawn = '';

  async function openFile(path: string, { silent = false } = {}): Promise<void> {
    const token = ++viewerToken;
    openFilePath = path;
    el.fileViewerPath.textContent = path;
    el.fileViewerPath.title = path;
    if (!silent) showNote(t('notes.loading'));
    showViewer(true);

    let view: WorkspaceFileView;
    try {
      view = await zolt.readWorkspaceFile(path);
    } catch (error) {
      if (token !== viewerToken) return;
      if (silent)
        void page.files.loadFileTree(); // the file is gone, so the tree returns
      else showNote(t('fileviewer.readFailed', { error: failureText(t, error) }));
      return;
    }
    if (token === viewerToken) await draw(view, () => token === viewerToken);
  }

  function showViewer(on: boolean): void {
    const hadFocus = (on ? el.fileTree : el.fileViewer).contains(document.activeElement);
    setHidden(el.fileTree, on);
    setHidden(el.fileViewer, !on);
    if (hadFocus) (on ? el.fileViewerBack : el.filesRefresh).focus();
  }

  function showNote(text: string): void {
    drawn = '';
    code.textContent = text;
    scroller.scrollTop = 0;
  }

  async function draw(view: WorkspaceFileView, isCurrent: () => boolean): Promise<void> {
    const { path, content, image, binary, tooLarge, truncated } = view;
    const now = JSON.stringify(view);
    if (now === drawn) return; // rendering again would clear a selection in the text
    const parts: (Node | string)[] = [];
    if (image) parts.push(await loadPicture(path, image.dataUrl));
    else if (binary || tooLarge) parts.push(t(binary ? 'fileviewer.binary' : 'fileviewer.tooLarge'));
    else parts.push(await colour(content, langFromPath(path)), truncated ? t('fileviewer.truncated') : '');
    if (!isCurrent()) return;
    const { scrollTop } = scroller;
    code.replaceChildren(...parts);
    scroller.scrollTop = scrollTop;
    drawn = now;
  }

  /** Waits until the picture is decoded, so that its height is known as soon as it shows. */
  async function loadPicture(path: string, dataUrl: string): Promise<HTMLElement> {
    const picture = createPart('img', 'file-picture');
    picture.alt = path;
    picture.src = dataUrl;
    await picture.decode().catch(() => undefined); // the browser shows the alt text of a broken picture
    return picture;
  }

  async function colour(content: string, language = ''): Promise<HTMLElement> {
    const { highlight } = await import('../../conversation/markdown/code-blocks');
    const text = createPart('span', language === 'markdown' ? 'file-prose' : '', content);
    highlight(text, language);
    return text;
  }

  function closeViewer(): void {
    viewerToken++;
    openFilePath = undefined;
    showViewer(false);
  }

  return {
    verbs: {
      get openFilePath() {
        return openFilePath;
      },
      openFile,
      closeViewer,
    },
    start() {
      el.fileViewerBack.addEventListener('click', () => {
        const path = openFilePath;
        closeViewer();
        if (path !== undefined) page.files.focusRow(path);
        page.files.ensureTreeLoaded();
      });
      el.fileViewerReveal.addEventListener('click', () => {
        if (openFilePath !== undefined) void zolt.revealInFolder(openFilePath);
      });
    },
  };
}
