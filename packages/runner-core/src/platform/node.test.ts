/*
 * Exercises the Node implementation of the platform: the shared slot that holds the installed
 * platform, the hash, and file operations on a real temporary folder. Each file test gets its own
 * folder, which is deleted afterwards.
 */
import { mkdtemp, rm, symlink } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { getRunnerPlatform, setRunnerPlatform } from './index';
import { installNodeRunnerPlatform, nodeRunnerPlatform } from './node';

// Must run before anything else here installs a platform, because the slot is module state that no
// test resets.
it('throws until a host installs a platform, then returns the newest one', () => {
  expect(() => getRunnerPlatform()).toThrow(/^runner-core: no host platform installed\./);
  installNodeRunnerPlatform();
  expect(getRunnerPlatform()).toBe(nodeRunnerPlatform);
  // A copy has equal members but another identity, so `toBe` can tell which of the two is
  // installed.
  const other = { ...nodeRunnerPlatform };
  setRunnerPlatform(other);
  expect(getRunnerPlatform()).toBe(other);
});

it('hashes a text as its UTF-8 bytes', async () => {
  const digest = '89233692031a62c60e6ef602b4cd9f3cb52a6dd8013fe9873c36101a7e3920e0';
  expect(await nodeRunnerPlatform.sha256Hex('한')).toBe(digest);
  // U+D55C takes three bytes in UTF-8: ed 95 9c.
  expect(await nodeRunnerPlatform.sha256Hex(new Uint8Array([0xed, 0x95, 0x9c]))).toBe(digest);
});

describe('files', () => {
  const { fs } = nodeRunnerPlatform;
  let root: string;
  beforeEach(async () => {
    root = await mkdtemp(join(tmpdir(), 'runner-platform-'));
  });
  afterEach(() => rm(root, { recursive: true }));

  it('creates parent folders only when asked, and removes files but no folders', async () => {
    const folder = join(root, 'a', 'b');
    const file = join(folder, 'note.txt');
    await expect(fs.writeFile(file, 'x')).rejects.toThrow('ENOENT');
    await fs.mkdir(folder);
    await fs.mkdir(folder);
    // The leading byte order mark must survive the round trip; a `TextDecoder` with default
    // options would drop it.
    await fs.writeFile(file, '\uFEFF안녕');
    expect(await fs.readFile(file)).toBe('\uFEFF안녕');
    // No code is expected here, since systems report different errors for unlinking a folder.
    await expect(fs.rm(folder)).rejects.toThrow();
    await fs.rm(file);
    await expect(fs.rm(file)).rejects.toThrow('ENOENT');
  });

  it('lists a link as neither file nor folder, but follows it in `stat` and `isFile`', async () => {
    await fs.writeFile(join(root, 'real.txt'), 'abc');
    await symlink(join(root, 'real.txt'), join(root, 'link'));
    // The target never exists, so following this link fails, which `isFile` must report as false
    // instead of throwing.
    await symlink(join(root, 'gone'), join(root, 'dangling'));

    const entries = await fs.readDir(root);
    expect(entries.find(({ name }) => name === 'link')).toEqual({
      name: 'link',
      isDirectory: false,
      isFile: false,
    });
    expect(await fs.stat(join(root, 'link'))).toMatchObject({ size: 3, isFile: true });
    const isFile = (name: string) => fs.isFile(join(root, name));
    expect(await Promise.all(['link', 'dangling', 'missing', '.'].map(isFile))).toEqual([
      true,
      false,
      false,
      false,
    ]);
  });
});
