/*
 * Runs the media store against a real temporary folder, which each test gets anew and loses
 * afterwards. The tests store pictures with `putBlob`, then change files on disk to provoke each
 * kind of failure. The last one takes a conversation through opening and saving, where both steps
 * must share the module's memory of unreadable pictures.
 */
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import {
  dehydrateConversation,
  getBlob,
  MEDIA_DIRNAME,
  putBlob,
  rehydrateConversation,
  type StoredImage,
} from './media-store';

const PICTURE = Buffer.from('a picture').toString('base64');

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zolt-media-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test('a picture is written once, and again only when its file is damaged', () => {
  const mediaId = putBlob(folder, PICTURE);
  const path = join(folder, MEDIA_DIRNAME, mediaId);
  const { ino } = statSync(path); // each write creates a new file with another inode
  expect(putBlob(folder, PICTURE)).toBe(mediaId);
  expect(statSync(path).ino).toBe(ino);

  // Five bytes instead of nine: `putBlob` compares only sizes, so damage of equal length would not
  // trigger a rewrite.
  writeFileSync(path, 'a pic');
  putBlob(folder, PICTURE);
  expect(readFileSync(path, 'utf8')).toBe('a picture');
  expect(readdirSync(join(folder, MEDIA_DIRNAME))).toEqual([mediaId]);
});

test('reads no file outside the media folder', () => {
  putBlob(folder, PICTURE);
  writeFileSync(join(folder, 'token'), 'secret');
  // The file exists, so null must come from the id check and not from a failed read.
  expect(getBlob(folder, '../token')).toBeNull();
});

test('replaces a lost or damaged picture with a text, and an unreadable one only until the next save', () => {
  const data = Buffer.from('a picture!').toString('base64'); // ends in "=="
  const [whole, unpadded] = [data, data.slice(0, -2)].map((base64) => putBlob(folder, base64));
  const [damaged, unreadable] = ['AAAA', 'BBBB'].map((base64) => putBlob(folder, base64));
  const pathOf = (mediaId = '') => join(folder, MEDIA_DIRNAME, mediaId);
  // "AAAA" decodes to three bytes, as many as "abc" has, so only the hash can reveal this damage.
  writeFileSync(pathOf(damaged), 'abc');
  rmSync(pathOf(unreadable));
  mkdirSync(pathOf(unreadable)); // a folder cannot be read as a file, not even by root
  const stored = [whole, unpadded, damaged, 'a'.repeat(64), unreadable].map(
    (mediaId = ''): StoredImage => ({ type: 'image', mediaType: 'image/png', mediaId, detail: 'high' }),
  );
  const facts = { id: 'conv_1', title: '', createdAt: '', updatedAt: '' };
  const opened = rehydrateConversation({ ...facts, messages: [{ content: stored }] }, folder);
  const image = { type: 'image', mediaType: 'image/png', data, detail: 'high' };
  const lost = { type: 'text', text: '[이미지 (image/png) — 원본을 찾을 수 없습니다]' };
  const unread = { type: 'text', text: expect.stringContaining('지금은 읽을 수 없습니다') };
  expect(opened.messages[0]?.content).toEqual([image, image, lost, lost, unread]);
  // The second picture was read back with its padding, so saving hashes the padded text and yields
  // the first id.
  const saved = dehydrateConversation(opened, folder);
  expect(saved.messages[0]?.content).toEqual([stored[0], stored[0], lost, lost, stored[4]]);
});
