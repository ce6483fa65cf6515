/*
 * Checks that a folder reader keeps unchanged texts in memory between captures, by counting the
 * calls of `hold` while real files in a temporary folder are read, read again and edited.
 */
import { mkdirSync, mkdtempSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { holdFolder } from '@zolt/runner-core/platform/folder-files';
import { expect, it, onTestFinished, vi } from 'vitest';
import { createFolderReader } from './folder-capture';
import { ZoltIgnorer } from './ignorer';

it('reads a text again only once it has changed', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zolt-capture-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  mkdirSync(join(folder, 'texts'));
  const paths = ['texts/a.txt', 'texts/b.txt'];
  for (const path of paths) writeFileSync(join(folder, path), 'old');
  // Only `Date` is faked, one minute ahead of the files' real timestamps. Without that, the files
  // would be younger than the two seconds that `capture` requires before it caches them, and the
  // second look would open both again.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 60_000 }); // old enough for `capture` to trust the timestamps
  onTestFinished(() => void vi.useRealTimers());

  const hold = vi.fn(holdFolder);
  const reader = createFolderReader({ path: folder, hold }, new ZoltIgnorer());
  const look = async () => {
    // Each look counts only its own calls.
    hold.mockClear();
    const { files } = await reader.capture({ withTexts: true });
    const filesOpened = hold.mock.calls.length - 1; // one call lists the folder
    return { texts: files.map(({ snapshot }) => snapshot?.content), filesOpened };
  };
  expect(await look()).toEqual({ texts: ['old', 'old'], filesOpened: 2 });
  expect(await look()).toEqual({ texts: ['old', 'old'], filesOpened: 0 });
  writeFileSync(join(folder, 'texts/b.txt'), 'new');
  // The new text is also three bytes long, so the size does not reveal the edit either.
  utimesSync(join(folder, 'texts/b.txt'), 1, 1); // an old modification time must not hide the edit
  expect(await look()).toEqual({ texts: ['old', 'new'], filesOpened: 1 });
});
