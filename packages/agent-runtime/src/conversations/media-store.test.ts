import { mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { getBlob, MEDIA_DIRNAME, putBlob, rehydrateConversation, type StoredImage } from './media-store';

const PICTURE = Buffer.from('a picture').toString('base64');

let folder: string;

beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'zolt-media-'));
});
afterEach(() => rmSync(folder, { recursive: true, force: true }));

test('a picture is written once, and again only when its file is damaged', () => {
  const mediaId = putBlob(folder, PICTURE);
  const path = join(folder, MEDIA_DIRNAME, mediaId);
  const { ino } = statSync(path); // every write brings a new file
  expect(putBlob(folder, PICTURE)).toBe(mediaId);
  expect(statSync(path).ino).toBe(ino);

  writeFileSync(path, 'a pic');
  putBlob(folder, PICTURE);
  expect(readFileSync(path, 'utf8')).toBe('a picture');
  expect(readdirSync(join(folder, MEDIA_DIRNAME))).toEqual([mediaId]);
});

test('an id never leads out of the media folder', () => {
  putBlob(folder, PICTURE);
  writeFileSync(join(folder, 'token'), 'secret');
  expect(getBlob(folder, '../token')).toBeNull();
});

test('a text stands where a picture is lost', () => {
  const lost: StoredImage = {
    type: 'image',
    mediaType: 'image/png',
    mediaId: 'a'.repeat(64),
    detail: 'high',
  };
  const facts = { id: 'conv_1', title: '', createdAt: '', updatedAt: '' };
  const { messages } = rehydrateConversation({ ...facts, messages: [{ content: [lost] }] }, folder);
  expect(messages[0]?.content).toEqual([
    { type: 'text', text: '[이미지 (image/png) — 원본을 찾을 수 없습니다]' },
  ]);
});
