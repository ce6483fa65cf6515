import type { WorkspaceDirEntry, WorkspaceFileView } from '@zolt/agent-runtime/protocol/projects';
import axe from 'axe-core';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { applyDomI18n } from '../../page-i18n';
import { happen } from '../../testing/test-page';
import { createTestWorkbench } from '../../testing/test-workbench';

beforeEach(() => localStorage.setItem('zolt-pane-tab', 'files'));

/** A folder in memory. Paths that end in "/" are folders. */
function start(paths: string[]) {
  const contents = new Map<string, Partial<WorkspaceFileView>>();
  const listWorkspaceDir = vi.fn(async (dir?: string | null) => {
    const prefix = dir ? `${dir}/` : '';
    const entries = paths
      .filter((path) => path.startsWith(prefix) && /^[^/]+\/?$/.test(path.slice(prefix.length)))
      .map((path): WorkspaceDirEntry => {
        const type = path.endsWith('/') ? 'dir' : 'file';
        const bare = path.replace(/\/$/, '');
        return { name: bare.slice(prefix.length), path: bare, type };
      });
    return { path: dir ?? '', entries, truncated: false };
  });
  const readWorkspaceFile = vi.fn(async (path: string) => {
    if (!paths.includes(path)) throw new Error('ENOENT');
    const view = { path, content: path, truncated: false, tooLarge: false, binary: false };
    return { ...view, ...contents.get(path) };
  });
  const importWorkspaceFiles = vi.fn();
  const bench = createTestWorkbench({ listWorkspaceDir, readWorkspaceFile, importWorkspaceFiles });
  const { fileTree, fileViewerCode } = bench.page.el;
  return {
    ...bench,
    paths,
    contents,
    rows: () => [...fileTree.querySelectorAll<HTMLElement>('.list-row')].map(({ title }) => title),
    open: (path: string) => fileTree.querySelector<HTMLElement>(`[data-path="${path}"]`)?.click(),
    shown: () => fileViewerCode.textContent,
  };
}

test('updates the tree after changes, and keeps expanded folders and the focus', async () => {
  const { page, paths, rows, open } = start(['src/', 'src/a.js', 'src/.DS_Store', 'index.html', '__zolt/']);
  const { listWorkspaceDir } = page.zolt;
  await vi.waitFor(() => expect(rows()).toEqual(['src', 'index.html']));
  open('src');
  await vi.waitFor(() => expect(rows()).toEqual(['src', 'src/a.js', 'index.html']));
  page.el.fileTree.querySelector<HTMLElement>('.icon-button[data-path="index.html"]')?.focus();
  vi.mocked(listWorkspaceDir).mockClear();
  paths.push('src/b.js');
  for (let change = 0; change < 3; change++) happen(page, 'onWorkspaceFilesChanged', undefined);
  await vi.waitFor(() => expect(rows()).toEqual(['src', 'src/a.js', 'src/b.js', 'index.html']));
  expect(listWorkspaceDir).toHaveBeenCalledTimes(2);
  expect(document.activeElement?.ariaLabel).toBe('Open index.html in preview');
  open('src');
  expect(rows()).toEqual(['src', 'index.html']);
  (document.activeElement as HTMLElement).click();
  await vi.waitFor(() => expect(document.activeElement?.id).toBe('pane-tab-work'));
  page.pane.setPaneTab('files', true);

  applyDomI18n();
  const { violations } = await axe.run('#preview-pane', { runOnly: ['wcag2a', 'wcag2aa'] });
  expect(violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))).toEqual([]);
});

test('updates the open file after changes, and shows the tree when the file is deleted', async () => {
  const { page, paths, contents, rows, open, shown } = start(['index.html', 'b.txt']);
  await vi.waitFor(() => expect(rows()).toHaveLength(2));
  contents.set('index.html', { content: '<p>1</p>', truncated: true });
  open('index.html');
  await vi.waitFor(() => expect(shown()).toBe('<p>1</p>\n[...content truncated]'));
  expect(page.el.fileViewerCode.querySelector('.hljs-name')?.textContent).toBe('p');
  contents.set('index.html', { content: '<p>2</p>' });
  happen(page, 'onWorkspaceFilesChanged', undefined);
  await vi.waitFor(() => expect(shown()).toBe('<p>2</p>'));
  paths.shift();
  happen(page, 'onWorkspaceFilesChanged', undefined);
  await vi.waitFor(() => expect([page.el.fileViewer.hidden, rows()]).toEqual([true, ['b.txt']]));
});

test('shows only the file that was opened last, and keeps it open during a silent load', async () => {
  const { page, rows, shown } = start(['slow.txt', 'b.txt']);
  await vi.waitFor(() => expect(rows()).toHaveLength(2));
  let answer: (view: WorkspaceFileView) => void = () => {};
  vi.mocked(page.zolt.readWorkspaceFile).mockImplementationOnce(
    () => new Promise((resolve) => (answer = resolve)),
  );
  const slow = page.fileViewer.openFile('slow.txt');
  await page.fileViewer.openFile('b.txt');
  answer({ path: 'slow.txt', content: 'slow', truncated: false, tooLarge: false, binary: false });
  await slow;
  await page.files.loadFileTree({ silent: true });
  expect([shown(), page.el.fileViewer.hidden]).toEqual(['b.txt', false]);
});

test('loads a new tree when another folder opens', async () => {
  const { page, place, paths, rows, open } = start(['src/', 'src/a.js']);
  page.tell('placeChanged');
  await vi.waitFor(() => expect(rows()).toEqual(['src']));
  open('src');
  await vi.waitFor(() => expect(rows()).toHaveLength(2));
  paths.splice(0, 2, 'src/', 'src/other.js');
  Object.assign(place, { folder: '/p/two', name: 'two' });
  page.tell('placeChanged');
  await vi.waitFor(() => expect([page.el.filesRoot.textContent, rows()]).toEqual(['two', ['src']]));
});

test('adds up to fifty dropped files to the project, and opens the first one', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { page, paths, shown } = start(['index.html']);
  const { zolt, el } = page;
  const overlay = el.filesDrawer.querySelector<HTMLElement>('.drop-overlay');
  const drop = (type: string, files: File[]) => {
    const dataTransfer = new DataTransfer();
    for (const file of files) dataTransfer.items.add(file);
    const event = new DragEvent(type, { dataTransfer, bubbles: true, cancelable: true });
    el.fileTree.dispatchEvent(event);
  };
  const files = Array.from({ length: 60 }, (_, index) => new File(['안녕'], `${index}.txt`));
  vi.mocked(zolt.importWorkspaceFiles).mockImplementation(async (items) => {
    paths.push('0.txt');
    return { imported: items.map(({ name }) => ({ name, path: name })), errors: [] };
  });
  drop('dragenter', files);
  expect(overlay?.textContent).toContain('Drop here');
  drop('drop', files);
  await vi.waitFor(() => expect(shown()).toBe('0.txt'));
  const [items] = vi.mocked(zolt.importWorkspaceFiles).mock.calls[0] ?? [];
  expect([items?.length, items?.[0]]).toEqual([50, { name: '0.txt', dataBase64: '7JWI64WV' }]);
  expect(overlay?.textContent).toContain('Added 50 files · 10 left out: You can add up to 50 at a time');

  const failure = { code: 'fileTooLarge', max: 30 } as const;
  const errors = [{ name: 'x', reason: '파일이 너무 커요(30MB 초과).', failure }];
  vi.mocked(zolt.importWorkspaceFiles).mockResolvedValueOnce({ imported: [], errors });
  drop('drop', files.slice(0, 1));
  await vi.waitFor(() => expect(overlay?.textContent).toContain('The limit is 30 MB per file'));
  expect(overlay?.dataset.state).toBe('error');

  vi.spyOn(FileReader.prototype, 'readAsDataURL').mockImplementationOnce(function (this: FileReader) {
    this.dispatchEvent(new ProgressEvent('error')); // reading a folder fails like this
  });
  drop('drop', files.slice(0, 2));
  await vi.waitFor(() => expect(overlay?.textContent).toContain('1 left out: The file couldn'));
  vi.advanceTimersByTime(3_000);
  expect(overlay?.hidden).toBe(true);
});

test('adds drops one after another, each with as many files as the size limits allow', async () => {
  const { page } = start([]);
  const { zolt, el } = page;
  const sent: (string[] | undefined)[] = [];
  vi.mocked(zolt.importWorkspaceFiles).mockImplementation(async (items) => {
    sent.push(items.map(({ name }) => name));
    return { imported: [], errors: [] };
  });
  const photo = new Uint8Array(20 * 1024 * 1024);
  const film = new Uint8Array(31 * 1024 * 1024);
  const contentOf = (name: string) => (name.endsWith('.mp4') ? film : name.endsWith('.png') ? photo : '1');
  const drop = (...names: string[]) => {
    const dataTransfer = new DataTransfer();
    for (const name of names) dataTransfer.items.add(new File([contentOf(name)], name));
    el.fileTree.dispatchEvent(new DragEvent('drop', { dataTransfer, bubbles: true, cancelable: true }));
  };
  drop('a.mp4', 'b.mp4', ...Array.from({ length: 9 }, (_, index) => `${index}.png`), 'last.txt');
  drop('later.txt');
  await vi.waitFor(() => expect(sent).toHaveLength(2));
  expect(sent).toEqual([
    ['0.png', '1.png', '2.png', '3.png', '4.png', '5.png', '6.png', 'last.txt'],
    ['later.txt'],
  ]);
  drop('c.mp4');
  await vi.waitFor(() => expect(page.el.filesDrawer.textContent).toContain('The limit is 30 MB per file'));
  expect(sent).toHaveLength(2);
});
