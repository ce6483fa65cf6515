/*
 * Runs the patch functions against a real temporary folder, so that most cases check what is on
 * disk as well as what is returned. Each test gets a new folder in `root`, which the helpers read
 * when called, so they work only inside a test. The first group is about paths, the second sends
 * whole files through `applyWorkspacePatch`, and the third edits the single file `f.txt` through
 * `applyHunkOperation`. The same `policy` applies throughout.
 */
import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join, win32 } from 'node:path';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { setRunnerPlatform } from '../platform/index';
import { installNodeRunnerPlatform, nodeRunnerPlatform } from '../platform/node';
import type { PatchHunk } from './hunk-applier';
import {
  applyHunkOperation,
  applyWorkspacePatch,
  type HunkApplyOptions,
  type PatchOperation,
  validatePatchPath,
} from './workspace-patch';

/**
 * Looks at the last part only: `.env/x/..` passes as written and is refused only once it has been
 * resolved to `.env`.
 */
const policy = { isDeniedRelativePath: (path: string) => path.split('/').at(-1) === '.env' };

let root: string;
beforeEach(async () => {
  // Also replaces the Windows platform that one test sets, which would otherwise resolve the paths
  // of later tests by the wrong rules.
  installNodeRunnerPlatform();
  root = await mkdtemp(join(tmpdir(), 'workspace-patch-'));
});
afterEach(() => rm(root, { recursive: true }));

const read = (name: string) => readFile(join(root, name), 'utf8');
const write = (name: string, data: string | Uint8Array) => writeFile(join(root, name), data);
const create = (path: string, content: string): PatchOperation => ({ type: 'create', path, content });

describe('paths', () => {
  const escapes = 'Patch path escapes workspace: ';
  const denied = 'Patch denied path: ';

  // A row with `undefined` must be accepted. `..hidden` is an ordinary name, so only `..` itself
  // or a leading `../` may count as leaving the workspace.
  it.each([
    ['..hidden', undefined],
    ['sub/..hidden', undefined],
    ['a/../b.txt', undefined],
    ['..', escapes],
    ['../x', escapes],
    ['a/../../x', escapes],
    ['/etc/hosts', escapes],
    ['.env', denied],
    ['.env/.', denied],
    ['.env/x/..', denied],
    ['a/../.env', denied],
  ])('%s', (path, refusal) => {
    const check = () => validatePatchPath(root, path, policy);
    if (refusal) expect(check).toThrow(refusal + path);
    else expect(check).not.toThrow();
  });

  it('follows the rules for paths on Windows', async () => {
    const { fs } = nodeRunnerPlatform;
    // With `isFile` always false, a delete skips `files.remove`, so the test needs no `C:\work`
    // and runs on any system.
    setRunnerPlatform({ ...nodeRunnerPlatform, fs: { ...fs, isFile: async () => false }, path: win32 });
    const patch = (path: string) =>
      applyWorkspacePatch('C:\\work', { id: 'p', operations: [{ type: 'delete', path }] }, policy);
    expect((await patch('sub\\gone.txt')).files).toEqual(['sub/gone.txt']);
    await expect(patch('..\\x')).rejects.toThrow(`${escapes}..\\x`);
    // `D:x` is not absolute by Windows rules, so the first check lets it through. It resolves to
    // another drive, where `path.relative` can only return an absolute path, and that is refused.
    await expect(patch('D:x')).rejects.toThrow(`${escapes}D:x`);
    // The policy splits at "/", so it recognises `.env` here only because the separators are
    // converted first.
    await expect(patch('sub\\..\\.env')).rejects.toThrow(denied);
  });
});

describe('whole files', () => {
  const apply = (...operations: PatchOperation[]) =>
    applyWorkspacePatch(root, { id: 'call_1', operations }, policy);

  it('creates files with their folders, overwrites files and deletes them', async () => {
    await write('old.txt', 'old');
    await write('gone.txt', 'x');
    const result = await apply(
      create('a/b/new.txt', '안녕'),
      create('old.txt', ''),
      { type: 'delete', path: 'gone.txt' },
      { type: 'delete', path: 'never-there.txt' },
    );
    // `files` lists every operation, even the delete that found no file.
    expect(result).toEqual({
      proposalId: 'call_1',
      applied: true,
      files: ['a/b/new.txt', 'old.txt', 'gone.txt', 'never-there.txt'],
    });
    // An empty text is valid content; only `undefined` counts as missing.
    expect([await read('a/b/new.txt'), await read('old.txt')]).toEqual(['안녕', '']);
    expect((await readdir(root)).sort()).toEqual(['a', 'old.txt']);
  });

  // The invalid operation comes second, after a valid create. `first.txt` must still not appear,
  // because all operations are checked before the first one writes.
  it.each<[PatchOperation, string]>([
    [create('a/../../x', ''), 'Patch path escapes workspace: a/../../x'],
    [{ type: 'replace', path: 'kept.txt' }, 'Patch operation has no content: kept.txt'],
  ])('changes nothing if one of the operations is invalid: %j', async (unsound, message) => {
    await write('kept.txt', 'kept');
    await expect(apply(create('first.txt', '1'), unsound)).rejects.toThrow(message);
    expect(await readdir(root)).toEqual(['kept.txt']);
    expect(await read('kept.txt')).toBe('kept');
  });

  it('refuses to edit line ranges', async () => {
    const hunks: PatchOperation = { type: 'patch_hunks', path: 'first.txt', hunks: [] };
    await expect(apply(create('first.txt', '1'), hunks)).rejects.toThrow(
      'patch_hunks operations are routed through the hunk applier, not applyWorkspacePatch (first.txt).',
    );
    // Hunks pass the check up front and are refused only when their turn comes, so the file
    // created before them stays.
    expect(await read('first.txt')).toBe('1');
  });
});

describe('line ranges', () => {
  // Replaces exactly one line. Ids follow the position in the list, so the first hunk is `hunk_1`,
  // whatever its line.
  const hunk = (oldStartLine: number, ...newLines: string[]): PatchHunk => ({
    oldStartLine,
    oldLineCount: 1,
    newLines,
  });
  const patch = (
    operation: Omit<PatchOperation, 'type' | 'path'>,
    options: HunkApplyOptions = { autoApprove: true },
  ) => applyHunkOperation(root, { type: 'patch_hunks', path: 'f.txt', ...operation }, options, policy);

  it('applies the hunks that fit, and reports a failure because of the others', async () => {
    await write('f.txt', '\uFEFF1\r\n2\r\n3\r\n');
    expect(await patch({ hunks: [hunk(2, 'two'), hunk(9, 'x'), hunk(3, 'three')] })).toMatchObject({
      path: 'f.txt',
      totalHunks: 3,
      appliedCount: 2,
      rejectedCount: 0,
      conflictedCount: 1,
      failed: true,
      baseHashMismatch: false,
    });
    // The byte order mark survives because the decoder is set to keep it, and the new lines take
    // on the CRLF endings.
    expect(await read('f.txt')).toBe('\uFEFF1\r\ntwo\r\nthree\r\n');
  });

  it('leaves a file alone that has changed since it was read', async () => {
    await write('f.txt', '1\n');
    const outcome = await patch({ hunks: [hunk(1, 'x')], baseHash: '0' });
    expect(outcome).toMatchObject({ failed: true, baseHashMismatch: true, conflictedCount: 1 });
    expect(await read('f.txt')).toBe('1\n');
  });

  // The columns are a title, the options, the resulting text and `failed`. Changing nothing is a
  // failure only if neither `autoApprove` nor a resolver was given; a deliberate rejection is a
  // success.
  it.each<[string, HunkApplyOptions, string, boolean]>([
    ['the default, which applies nothing', {}, '1\n2\n', true],
    ['the given decisions', { decisions: { hunk_2: 'apply' } }, '1\nb\n', false],
    [
      'the given decisions rather than `autoApprove`',
      { decisions: { hunk_2: 'reject' }, autoApprove: true },
      'a\n2\n',
      false,
    ],
    [
      'the resolver rather than the given decisions',
      {
        decisions: { hunk_1: 'apply' },
        // Overrides the `apply` for `hunk_1`. `hunk_2` gets no decision and stays unapplied,
        // because `autoApprove` is ignored beside a resolver.
        resolveDecisions: async () => ({ hunk_1: 'reject' }),
        autoApprove: true,
      },
      '1\n2\n',
      false,
    ],
  ])('follows %s', async (_, options, text, failed) => {
    await write('f.txt', '1\n2\n');
    expect((await patch({ hunks: [hunk(1, 'a'), hunk(2, 'b')] }, options)).failed).toBe(failed);
    expect(await read('f.txt')).toBe(text);
  });

  it('reports conflicts for a missing file and for one that is not UTF-8, and does not change the latter', async () => {
    // Reading fails before there is a plan, so every hunk gets the same reason.
    const unreadable = (reason: string) => ({
      results: [
        { hunkId: 'hunk_1', status: 'conflicted', conflictReason: expect.stringMatching(reason) },
        { hunkId: 'hunk_2', status: 'conflicted', conflictReason: expect.stringMatching(reason) },
      ],
      conflictedCount: 2,
      failed: true,
    });
    const hunks = [hunk(1, 'a'), hunk(2, 'b')];
    expect(await patch({ hunks })).toMatchObject(unreadable('^cannot read file: ENOENT'));

    const bytes = Buffer.from([0xbe, 0xc8, 0x0a, 0xb3, 0xe7, 0x0a]); // Korean in EUC-KR
    await write('f.txt', bytes);
    expect(await patch({ hunks })).toMatchObject(unreadable('^cannot read file: .+utf-8'));
    // Compares bytes, because decoding them as UTF-8 would yield replacement characters and could
    // hide a change.
    expect(await readFile(join(root, 'f.txt'))).toEqual(bytes);
  });

  it('refuses an operation without hunks', async () => {
    // `f.txt` does not exist here, yet this throws instead of returning conflicts: the hunks are
    // checked before the file is read.
    await expect(patch({})).rejects.toThrow('Patch operation has no hunks: f.txt');
  });
});
