/*
 * Checks that saving an answer does not destroy an existing file that the text box could not show.
 * Each case starts with such a file in a fresh temporary folder and saves twice.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { MAX_FILE_BYTES, MAX_FILE_CHARS } from '@zolt/agent-runtime/project/workspace-files';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { saveAnswer } from './save-answer';

let folder: string;
beforeEach(() => {
  installNodeRunnerPlatform();
  folder = mkdtempSync(join(tmpdir(), 'zolt-answer-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/**
 * `folder` is read at the time of the call, so this one object serves every test's own folder.
 */
const services = {
  learning: { captureWorkspace: () => ({ account: {}, workspaceRoot: folder }), active: () => null },
} as unknown as Parameters<typeof saveAnswer>[0];
const save = (text: string) => saveAnswer(services, { file: 'wish.md', text, missionRunId: undefined });

test.each([
  ['too large', 'a'.repeat(MAX_FILE_BYTES + 1)],
  ['cut', 'a'.repeat(MAX_FILE_CHARS + 1)],
  ['taken for binary', 'My wish\0'],
])('keeps a file under a new name if the text box cannot show it because it is %s', async (_, content) => {
  writeFileSync(join(folder, 'wish.md'), content);
  // A folder occupies the first free name, so the copy has to become `wish-3.md`.
  mkdirSync(join(folder, 'wish-2.md'));
  await save('I');
  // The file is ordinary text by now, so the second save replaces it without another copy.
  await save('I wish');
  expect(readdirSync(folder).sort()).toEqual(['wish-2.md', 'wish-3.md', 'wish.md']);
  expect(readFileSync(join(folder, 'wish-3.md'), 'utf8') === content).toBe(true);
  expect(readFileSync(join(folder, 'wish.md'), 'utf8')).toBe('I wish\n');
});
