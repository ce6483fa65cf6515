import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { clearPreviewConsole, getPreviewConsole, pushPreviewConsole } from '../preview/preview-console';
import {
  executeBrowserOpen,
  executePreviewConsole,
  executePreviewOpen,
  type PreviewActionOutcome,
} from './preview-tools';
import { previewRegistrations } from './registrations/preview';
import { createToolHostCore } from './tool-host-core';

let root: string;
beforeAll(() => {
  installNodeRunnerPlatform();
  root = mkdtempSync(join(tmpdir(), 'zolt-preview-'));
  mkdirSync(join(root, 'game'));
  writeFileSync(join(root, 'game', 'index.html'), '');
});
afterAll(() => rmSync(root, { recursive: true }));

const read = ([item]: Awaited<ReturnType<typeof executePreviewOpen>>) =>
  item?.type === 'text' ? item.text : item?.type === 'error' ? `! ${item.message}` : item?.type;

test('opens files of the project, and reports why the preview refuses one', async () => {
  const open = vi.fn(async () => ({ ok: true }) as const);
  const opening = async (path: string) => read(await executePreviewOpen({ path }, root, open));
  expect(await opening(' ./game/index.html ')).toBe('미리보기에 game/index.html 를 열었습니다.');
  expect(await opening('game')).toBe('! 파일이 아닙니다(폴더는 열 수 없음): game');
  expect(await opening('gone.html')).toMatch(/^! 파일을 찾을 수 없습니다: gone\.html/);
  expect(await opening('dist/x.html')).toMatch(
    /^! 미리보기를 열 수 없습니다: path 'dist\/x\.html' is blocked/,
  );
  expect(open.mock.calls).toEqual([['game/index.html']]);
  const refused = await executePreviewOpen({ path: 'game/index.html' }, root, async () => ({
    ok: false,
    reason: 'busy',
  }));
  expect(read(refused)).toBe('! busy');
});

test('runs calls one after another, even if they start together', async () => {
  const done: string[] = [];
  const tools = previewRegistrations({
    workspaceRoot: root,
    async openPreviewPath(path) {
      done.push(path);
      return { ok: true };
    },
    async capturePreview() {
      done.push('picture');
      return null;
    },
  });
  const request = { toolUseId: '', name: '', input: { path: 'game/index.html' } };
  await Promise.all(tools.map(({ execute }) => execute(request, AbortSignal.any([]))));
  expect(done).toEqual(['game/index.html', 'picture']);
});

test('cancelling the turn ends a call to a page that does not respond, and drops the calls that wait for it', async () => {
  const interactWithPreview = vi.fn(() => new Promise<PreviewActionOutcome>(() => {}));
  const tools = createToolHostCore(previewRegistrations({ workspaceRoot: root, interactWithPreview }));
  const click = (selector: string, signal: AbortSignal) =>
    tools.execute({ toolUseId: '', name: 'preview_click', input: { selector } }, signal);
  const turn = new AbortController();
  const clicks = ['#one', '#two'].map((selector) => click(selector, turn.signal));
  await vi.waitFor(() => expect(interactWithPreview).toHaveBeenCalled());
  turn.abort('user cancelled');
  const stopped = { content: [{ type: 'error', message: '취소되었습니다.' }], failed: true };
  expect(await Promise.all(clicks)).toEqual([stopped, stopped]);
  interactWithPreview.mockResolvedValue({ ok: true, detail: 'h1' });
  expect(await click('h1', new AbortController().signal)).toMatchObject({ failed: false });
});

test('opens only http and https URLs', async () => {
  const open = vi.fn(async (_url: string) => ({ ok: true }) as const);
  const { signal } = new AbortController();
  for (const url of ['ftp://x.example', 'file:///etc/passwd', 'javascript:1', 'x']) {
    expect(read(await executeBrowserOpen({ url }, open, signal))).toContain(
      `! 열 수 없는 주소입니다: ${url} `,
    );
  }
  await executeBrowserOpen({ url: 'HTTPS://x.example' }, open, signal);
  expect(open.mock.calls).toEqual([['HTTPS://x.example', signal]]);
});

test('reports the newest console messages, and by default only errors and warnings', async () => {
  const readConsole = async () => ({ attached: true, entries: getPreviewConsole() });
  const tell = async (input: object) =>
    read(await executePreviewConsole(input, readConsole, AbortSignal.any([])));
  for (let number = 0; number < 300; number += 1) pushPreviewConsole({ level: 'log', text: `${number}` });
  pushPreviewConsole({ level: 'error', text: 'boom', source: 'main.js:3' });
  expect(getPreviewConsole()).toHaveLength(300);
  expect(await tell({})).toBe('[error] boom (main.js:3)');
  expect(await tell({ all: true })).toMatch(/^\[log\] 1\n[\s\S]*\n\[error\] boom/);
  for (let round = 0; round < 9; round += 1) pushPreviewConsole({ level: 'error', text: '가'.repeat(1e6) });
  expect(await tell({})).toMatch(/^…\[earlier output truncated\]\n(\[error\] 가{9999}…\n?){5}$/);
  clearPreviewConsole();
  expect(await tell({})).toBe('미리보기 콘솔에 오류/경고가 없습니다.');
});
