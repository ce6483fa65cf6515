import { execFileSync } from 'node:child_process';
import { mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { expect, it } from 'vitest';
import { readProjectText } from './project-text';

it('returns the text of project files, but not of devices, pipes or files outside', () => {
  installNodeRunnerPlatform();
  const root = mkdtempSync(join(tmpdir(), 'project-text-'));
  writeFileSync(join(root, 'a.txt'), '안녕');
  symlinkSync('a.txt', join(root, 'link.txt'));
  symlinkSync('/dev/zero', join(root, 'zero.txt'));
  execFileSync('mkfifo', [join(root, 'pipe.txt')]);
  const names = ['a.txt', 'link.txt', 'zero.txt', 'pipe.txt', 'gone.txt', '../a.txt'];
  expect(names.map((name) => readProjectText(root, name))).toEqual(['안녕', '안녕', null, null, null, null]);
  rmSync(root, { recursive: true });
});
