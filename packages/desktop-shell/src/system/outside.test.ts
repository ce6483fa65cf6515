/*
 * Checks which addresses are opened, and which program and arguments are chosen for them. A fake
 * `xdg-open` comes first on the PATH and appends what it receives to a record file. That file is
 * emptied before each test, so a test reads only its own calls.
 */
import { chmod, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it, vi } from 'vitest';
import { createOutside, fileRevealer } from './outside';

const outside = createOutside('linux');
let folder: string;
let record: string;

// Replaces `xdg-open` with a script that records its arguments and fails for one URL.
beforeAll(async () => {
  folder = await mkdtemp(join(tmpdir(), 'outside-'));
  record = join(folder, 'arguments');
  const helper = join(folder, 'xdg-open');
  // The last command sets the exit code: the comparison is false for the refused URL, so the
  // script ends with 1.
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

it('opens a URL without passing it through a shell', async () => {
  // A shell would run both `id` commands and end the command at the semicolon. URL parsing leaves
  // these characters in a query as they are, so the record must equal the input.
  const url = 'https://example.com/?a=$(id)&b=`id`;c';
  await outside.openUrl(url);
  await outside.openUrl('mailto:help@example.com?subject=Hello%20there');
  expect(await readFile(record, 'utf8')).toBe(`${url}\nmailto:help@example.com?subject=Hello%20there\n`);
});

it('rejects if the system’s program fails', async () => {
  await expect(outside.openUrl('https://refused.test/')).rejects.toThrow(
    'xdg-open could not open it (code 1).',
  );
});

// The first three parse as URLs but have another scheme, while `--help` and the empty string do
// not parse.
it.each(['file:///etc/passwd', 'javascript:alert(1)', 'ms-settings:', '--help', ''])(
  'opens only web and mail addresses, not "%s"',
  async (url) => {
    await expect(outside.openUrl(url)).rejects.toThrow('Only web and mail addresses are opened.');
    expect(await readFile(record, 'utf8')).toBe('');
  },
);

it('selects the file in the file manager, or opens its folder on Linux', () => {
  expect(fileRevealer('/a b/c', 'linux')).toMatchObject({ program: 'xdg-open', args: ['/a b'] });
  expect(fileRevealer('/a b/c', 'darwin')).toMatchObject({ program: 'open', args: ['-R', '/a b/c'] });
  // The quotes surround only the path, not the whole argument.
  expect(fileRevealer('C:\\a b\\c', 'win32')).toMatchObject({ args: ['/select,"C:\\a b\\c"'] });
});
