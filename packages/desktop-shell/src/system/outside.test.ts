import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { createOutside, fileRevealer } from './outside';

const outside = createOutside('linux');
let folder: string;
let record: string;

// The system's helper is a program that writes down its arguments, and refuses one address.
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'outside-'));
  record = join(folder, 'arguments');
  const helper = join(folder, 'xdg-open');
  await writeFile(
    helper,
    `#!/bin/sh\nprintf '%s\\n' "$@" >> '${record}'\n[ "$1" != https://refused.test/ ]\n`,
  );
  await chmod(helper, 0o755);
  vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
});

beforeEach(() => writeFile(record, ''));

afterAll(async () => {
  vi.unstubAllEnvs();
  await rm(folder, { recursive: true });
});

it('hands an address to the helper as one argument that no shell reads', async () => {
  const url = 'https://example.com/?a=$(id)&b=`id`;c';
  await outside.openUrl(url);
  await outside.openUrl('mailto:help@example.com?subject=Hello%20there');
  expect(await readFile(record, 'utf8')).toBe(`${url}\nmailto:help@example.com?subject=Hello%20there\n`);
});

it('rejects when the helper refuses', async () => {
  await expect(outside.openUrl('https://refused.test/')).rejects.toThrow(
    'xdg-open could not open it (code 1).',
  );
});

it.each(['file:///etc/passwd', 'javascript:alert(1)', 'ms-settings:', '--help', ''])(
  'opens no other address: %s',
  async (url) => {
    await expect(outside.openUrl(url)).rejects.toThrow('Only web and mail addresses are opened.');
    expect(await readFile(record, 'utf8')).toBe('');
  },
);

it('shows a file where the system can, else its folder', () => {
  expect(fileRevealer('/a b/c', 'linux')).toMatchObject({ program: 'xdg-open', args: ['/a b'] });
  expect(fileRevealer('/a b/c', 'darwin')).toMatchObject({ program: 'open', args: ['-R', '/a b/c'] });
  expect(fileRevealer('C:\\a b\\c', 'win32')).toMatchObject({ args: ['/select,"C:\\a b\\c"'] });
});
