import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { holdFolder } from '@zolt/runner-core/platform/folder-files';
import { expect, it, onTestFinished } from 'vitest';
import { createFolderReader } from './project/folder-capture';
import { ZoltIgnorer } from './project/ignorer';
import { createTurnVersions } from './turn-versions';

it('keeps a picture in memory only once, however many turns wait for the platform', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zolt-turns-'));
  onTestFinished(() => rmSync(folder, { recursive: true, maxRetries: 10 }));
  const { capture } = createFolderReader({ path: folder, hold: holdFolder }, new ZoltIgnorer());
  const turns = createTurnVersions({ folder, capture, record: async () => null, report() {} });
  const bytesNow = async () => {
    const seen = await turns.add({ source: 'ai_turn', turnId: 'turn' }).files;
    return seen?.files[0]?.snapshot?.bytes;
  };
  writeFileSync(join(folder, 'cat.png'), '\0first');
  const first = await bytesNow();
  expect(first).toEqual(Buffer.from('\0first'));
  expect(await bytesNow()).toBe(first);
  writeFileSync(join(folder, 'cat.png'), '\0other');
  expect(await bytesNow()).toEqual(Buffer.from('\0other'));
  await turns.settle();
});

it('continues after a turn whose folder could not be read', async () => {
  const folder = mkdtempSync(join(tmpdir(), 'zolt-turns-'));
  onTestFinished(() => rmSync(folder, { recursive: true, maxRetries: 10 }));
  let failure: Error | undefined = new Error('ENOENT');
  const capture = async () => {
    if (failure) throw failure;
    return { files: [] };
  };
  const turns = createTurnVersions({ folder, capture, record: async () => null, report() {} });
  turns.add({ source: 'pre_ai_turn_guard', turnId: 'turn' });
  await new Promise(setImmediate); // lets the capture fail before any code awaits it
  failure = undefined;
  turns.add({ source: 'ai_turn', turnId: 'turn' });
  expect(await turns.captureForPush()).toEqual({ files: [] });
});
