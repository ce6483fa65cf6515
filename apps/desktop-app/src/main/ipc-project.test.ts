import { writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { createTestComputer, type TestComputer } from './testing/start-main';

let computer: TestComputer;
beforeEach(async () => {
  computer = await createTestComputer();
});
afterEach(() => computer.close());

it('shows the files and the page of the open project', async () => {
  const { window, ask, events } = await computer.start();
  window.finishLoading();
  const changeIsTold = async () => {
    await writeFile(join(computer.folder, 'index.html'), '<h1>Hi</h1>');
    expect(events('WORKSPACE_FILES_CHANGED')).not.toEqual([]);
  };
  await vi.waitFor(changeIsTold, { interval: 500 }); // the watcher may start after the first write
  expect((await ask('WORKSPACE_LIST_DIR', 5)).entries).toContainEqual({
    name: 'index.html',
    path: 'index.html',
    type: 'file',
  });
  expect(await ask('WORKSPACE_READ_FILE', 'index.html')).toMatchObject({ content: '<h1>Hi</h1>' });

  const preview = await ask('PREVIEW_STATIC_ENSURE');
  expect(preview.hasIndex).toBe(true);
  expect(await (await fetch(preview.url ?? '')).text()).toContain('<h1>Hi</h1>');
  const isGone = async (page: string) => (await ask('PREVIEW_STATIC_ENSURE', `${preview.url}${page}`)).isGone;
  expect([await isGone('index.html'), await isGone('maze.html')]).toEqual([undefined, true]);
  await ask('PREVIEW_STATIC_STOP');
  expect(await ask('PREVIEW_DEV_ENSURE')).toEqual({ url: null });

  await ask('SIGN_OUT');
  expect(await ask('WORKSPACE_LIST_DIR', '')).toMatchObject({ entries: [] });
  expect(await ask('PREVIEW_STATIC_ENSURE')).toEqual({ url: null, hasIndex: false });
});
