/*
 * Checks how a delivery of content files, made of a manifest and a payload, is installed in a
 * folder, and which paths are accepted. A refused delivery must leave the folder as it was, while
 * a complete one replaces its contents.
 */
import { createHash } from 'node:crypto';
import { mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { assertSafeAssetPath, installContentAssets, MAX_ASSET_BYTES } from './content-assets';

/**
 * Size and checksum are computed from the content, so an entry is consistent until a row overrides
 * a field.
 */
const asset = (path: string, content: string | Buffer) => {
  const bytes = Buffer.from(content);
  const sha256 = createHash('sha256').update(bytes).digest('hex');
  return { path, sha256, bytes: bytes.length, contentBase64: bytes.toString('base64') };
};
const a = asset('lessons/a', 'A');
const b = asset('lessons/b', 'B');

// `A` and `B` are both one byte long, so swapping their contents passes a size check and fails
// only on the checksum.
it.each([
  ['a wrong checksum', [a, b], [a, { ...b, contentBase64: a.contentBase64 }], /체크섬/],
  ['a wrong size', [a, b], [a, { ...b, contentBase64: '' }], /크기/],
  ['a missing file', [a, b], [a], /빠졌습니다: lessons\/b/],
  ['a file that the manifest lacks', [a], [a, b], /매니페스트에 없는/],
  ['a file twice', [a], [a, a], /두 번/],
  ['two paths that differ only in case', [a, asset('lessons/A', '')], [a, asset('lessons/A', '')], /두 번/],
  ['a null entry', [a], [null], /비어/],
  ['a file that is too large', [], [asset('lessons/a', Buffer.alloc(MAX_ASSET_BYTES + 1))], /너무 큽니다/],
])('keeps the old files if the delivery has %s', (_case, manifest, payload, problem) => {
  const folder = mkdtempSync(join(tmpdir(), 'assets-'));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const target = join(folder, 'assets');
  mkdirSync(target);
  writeFileSync(join(target, 'old'), '');
  // With an empty manifest the payload announces itself, which leaves the size limit as the only
  // problem.
  const announced = manifest.length > 0 ? manifest : (payload as (typeof a)[]);
  expect(() => installContentAssets(target, announced, payload)).toThrow(problem);
  expect(readdirSync(target)).toEqual(['old']);
  // The same folder accepts a valid delivery after the refusal, even in another order than the
  // manifest. Two files of one byte each give 2 bytes, and `old` is gone.
  expect(installContentAssets(target, [a, b], [b, a])).toEqual({ files: 2, bytes: 2 });
  expect(readdirSync(target)).toEqual(['lessons']);
});

// `CON` and `aux.txt` are reserved device names on Windows, even with an extension. The long path
// has 8 + 233 = 241 characters, one more than the longest accepted below.
it.each([
  '/lessons/a',
  'lessons//a',
  'lessons/../a',
  'C:/lessons/a',
  'lessons\\a',
  'templates/x/.env',
  'templates/x/CON',
  'templates/x/aux.txt',
  'lessons/a ',
  'lessons/a.',
  'lessons/__MACOSX/a',
  'lessons/가'.normalize('NFD'),
  `lessons/${'a'.repeat(233)}`,
  'images/a',
  'lessons',
])('refuses the path %j', (path) => {
  expect(() => assertSafeAssetPath(path)).toThrow();
});

// `console` merely starts like a reserved name, and 8 + 232 gives exactly 240 characters.
it.each(['templates/x/.keep', 'lessons/console/a', `lessons/${'a'.repeat(232)}`])(
  'accepts the path %j',
  (path) => {
    expect(assertSafeAssetPath(path)).toBe(path);
  },
);
