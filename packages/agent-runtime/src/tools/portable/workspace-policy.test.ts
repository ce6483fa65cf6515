import { mkdir, mkdtemp, rm, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, win32 } from 'node:path';
import { setRunnerPlatform } from '@zolt/runner-core/platform/index';
import { installNodeRunnerPlatform, nodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterAll, beforeAll, beforeEach, describe, expect, it } from 'vitest';
import {
  assertRealPathInside,
  checkToolPath,
  isDeniedRelativePath,
  isExplorerHiddenPath,
  isProbablyText,
  mediaTypeForImage,
  resolveWithinWorkspace,
} from './workspace-policy';

const LINK_REASON = 'path resolves outside the workspace through a symbolic link.';
const denied = (path: string) =>
  `path '${path}' is blocked by the workspace policy (denied file or directory).`;

beforeEach(installNodeRunnerPlatform);

it.each([
  // path, denied to the agent, hidden from the file browser
  ['.ENV', true, true],
  ['.env.example', true, true],
  ['config/secrets.yaml', true, true],
  ['Secretary.md', true, true],
  ['my-credentials.json', true, true],
  ['keys/id_rsa', true, true],
  ['app/Out/page.html', true, true],
  ['.zolt/settings.json', true, true],
  ['.history/mission-1/index.html', true, false],
  ['.zolt-template', true, false],
  ['logo.PNG', true, false],
  ['archive.tar.gz', true, false],
  ['.gitignore', false, false],
  ['Makefile', false, false],
  ['src/environment.ts', false, false],
])('%s is denied to the agent: %j, hidden in the file browser: %j', (path, isDenied, isHidden) => {
  expect([isDeniedRelativePath(path), isExplorerHiddenPath(path)]).toEqual([isDenied, isHidden]);
});

it('recognises pictures by their name, and text by its first bytes', () => {
  expect(['a/logo.PNG', 'b.jpeg', 'png'].map(mediaTypeForImage)).toEqual([
    'image/png',
    'image/jpeg',
    'application/octet-stream',
  ]);
  const zeroAt = (index: number) => new Uint8Array(5000).fill(65).fill(0, index, index + 1);
  expect([new Uint8Array(), zeroAt(4096), zeroAt(4095)].map(isProbablyText)).toEqual([true, true, false]);
});

describe("the check of a path's form", () => {
  it.each([
    ['', 'path must be a non-empty string'],
    [7, 'path must be a non-empty string'],
    ['/etc/hosts', "path must be workspace-relative, got absolute path '/etc/hosts'"],
    ['a\0b', 'path contains a NUL byte'],
    ['a/../../x', "path 'a/../../x' resolves outside the workspace"],
    ['../project2/x', "path '../project2/x' resolves outside the workspace"],
    ['src/../.env', denied('.env')],
  ])('refuses %j', (input, reason) => {
    expect(resolveWithinWorkspace('/project', input)).toEqual({ ok: false, reason });
  });

  it('returns the normalised path', () => {
    const accepted = (absolute: string, relative: string) => ({ ok: true, path: { absolute, relative } });
    expect(resolveWithinWorkspace('/project', './')).toEqual(accepted('/project', ''));
    expect(resolveWithinWorkspace('/project', 'a//b/./c')).toEqual(accepted('/project/a/b/c', 'a/b/c'));
    expect(resolveWithinWorkspace('/', 'a')).toEqual(accepted('/a', 'a'));
    expect(resolveWithinWorkspace('/project', '.env', { allowDenied: true })).toEqual(
      accepted('/project/.env', '.env'),
    );
  });

  it('accepts backslashes on Windows, but no colon, which could open a denied file', () => {
    setRunnerPlatform({ ...nodeRunnerPlatform, path: win32 });
    const resolve = (input: string) => resolveWithinWorkspace('C:\\work', input, { allowDenied: true });
    expect(resolve('a\\b')).toEqual({ ok: true, path: { absolute: 'C:\\work\\a\\b', relative: 'a/b' } });
    expect(resolve('D:\\x')).toMatchObject({ ok: false });
    expect(resolve('.env::$DATA')).toEqual({ ok: false, reason: denied('.env::$DATA') });
  });
});

describe("the check of a path's links", () => {
  let folder: string;
  let root: string;

  beforeAll(async () => {
    folder = await mkdtemp(join(tmpdir(), 'zolt-policy-'));
    root = join(folder, 'project');
    await mkdir(join(root, 'src'), { recursive: true });
    await mkdir(join(folder, 'elsewhere'));
    await writeFile(join(root, '.env'), 'KEY=1');
    const links = {
      away: '../elsewhere',
      'notes.txt': '.env',
      code: 'src',
      dead: '../elsewhere/not-yet.txt',
      circle: 'circle',
    };
    for (const [name, target] of Object.entries(links)) await symlink(target, join(root, name));
  });

  afterAll(() => rm(folder, { recursive: true }));

  it.each([
    ['away/new.txt', LINK_REASON],
    ['dead', LINK_REASON],
    ['dead/below.txt', LINK_REASON],
    ['circle', LINK_REASON],
    ['notes.txt', denied('.env')],
  ])('refuses %s', async (input, reason) => {
    expect(await checkToolPath(root, input)).toEqual({ ok: false, refused: 'real_path', reason });
  });

  it('accepts links within the project, and paths that do not exist yet', async () => {
    for (const [relative, real] of [
      ['code/new.ts', 'src/new.ts'],
      ['new/dir/file.txt', 'new/dir/file.txt'],
    ] as const) {
      const path = { absolute: join(root, relative), relative };
      expect(await checkToolPath(root, relative)).toEqual({ ok: true, path, real });
    }
    // This check ignores denied names, because pictures may also be saved in denied folders.
    expect(await assertRealPathInside(root, join(root, 'notes.txt'))).toEqual({ ok: true });
  });

  it('reports that the path itself is denied, or that the root is missing', async () => {
    expect(await checkToolPath(root, '.env')).toEqual({ ok: false, refused: 'path', reason: denied('.env') });
    const missing = join(folder, 'missing');
    expect(await assertRealPathInside(missing, join(missing, 'a'))).toEqual({
      ok: false,
      reason: 'workspace root could not be resolved',
    });
  });
});
