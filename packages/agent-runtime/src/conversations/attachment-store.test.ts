/*
 * Runs messages with attachments through validation, file naming and saving. Validation and naming
 * are tables of plain inputs and results, while the saving tests work on a real temporary folder,
 * because links, permissions and name clashes exist only on disk. Small builders make sound
 * attachments, which the tables then spoil in one respect at a time.
 */
import { mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { MessageAttachment } from '@zolt/agent-protocol/conversation';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';
import {
  persistFileAttachmentsOrThrow,
  persistImageAttachments,
  safeGeneralFileName,
  validateMessageAttachments,
} from './attachment-store';

const MIB = 1024 * 1024;

const base64 = (content: string | Buffer) => Buffer.from(content).toString('base64');

/**
 * The content is not a real PNG: validation compares the media type with the supported ones and
 * never inspects the picture bytes.
 */
const image = (fileName: string, content = 'picture'): MessageAttachment => ({
  kind: 'image',
  mediaType: 'image/png',
  data: base64(content),
  fileName,
});

const file = (fileName: string, content = 'text'): MessageAttachment => ({
  kind: 'file',
  mediaType: 'text/plain',
  data: base64(content),
  fileName,
});

describe('validation', () => {
  test('accepts an empty file, and removes unknown members', () => {
    // An image may come without a name, unlike a file. The strict comparison below also fails if
    // the result has a `fileName` key set to undefined.
    const { fileName: _, ...unnamed } = image('a');
    const sound = [unnamed, file('empty.txt', '')];
    expect(validateMessageAttachments(sound.map((one) => ({ ...one, path: '/etc' })))).toStrictEqual(sound);
    expect(validateMessageAttachments(undefined)).toEqual([]);
  });

  // The base64 cases decode in Node but do not encode back to the same text: `QR==` gives the byte
  // of "A", which encodes as `QQ==`. The size limits need two cases. 13,981,017 characters is one
  // above ceil(10485760 / 3) * 4, so the text is refused before its invalid characters matter. 10
  // MiB + 1 bytes still fits in 13,981,016 characters, so the decoded size refuses it. Three files
  // of 9 MiB pass one by one, but the third raises the sum to 27 MiB, above 25 MiB.
  test.each<[string, unknown]>([
    ['attachments must be an array.', {}],
    ['Too many attachments (11); maximum is 10.', Array(11).fill(null)],
    ['Attachment 2 is invalid.', [file('a'), null]],
    ['Attachment 1 has an unsupported kind.', [{ ...file('a'), kind: 'folder' }]],
    ['Attachment 1 has an invalid media type.', [{ ...file('a'), mediaType: 'text/plain; charset=utf-8' }]],
    ['Attachment 1 has invalid file data.', [{ ...file('a'), data: 1 }]],
    ['Attachment 1 has an invalid file name.', [file('../a')]],
    ['Attachment 1 has an invalid file name.', [file('a\nb')]],
    ['Attachment 1 has an invalid file name.', [file(' ')]],
    ['Attachment 1 has an invalid file name.', [file('a'.repeat(256))]],
    ['Attachment 1 is missing a file name.', [{ ...file('a'), fileName: undefined }]],
    [
      'Attachment 1 has an unsupported image type (image/svg+xml).',
      [{ ...image('a'), mediaType: 'image/svg+xml' }],
    ],
    ['Attachment 1 has invalid base64 data.', [image('a', '')]],
    ['Attachment 1 has invalid base64 data.', [{ ...file('a'), data: 'QR==' }]],
    ['Attachment 1 has invalid base64 data.', [{ ...file('a'), data: 'QUJD\nQUJD' }]],
    ['Attachment 1 has invalid base64 data.', [{ ...file('a'), data: 'QQ-_' }]],
    [
      'Attachment 1 is too large; maximum is 10485760 bytes.',
      [{ ...file('a'), data: '-'.repeat(13_981_017) }],
    ],
    [
      'Attachment 1 is too large; maximum is 10485760 bytes.',
      [{ ...file('a'), data: base64(Buffer.alloc(10 * MIB + 1)) }],
    ],
    [
      'Attachments are too large in total; maximum is 26214400 bytes.',
      Array(3).fill({ ...file('a'), data: base64(Buffer.alloc(9 * MIB)) }),
    ],
  ])('%s', (message, attachments) => {
    expect(() => validateMessageAttachments(attachments)).toThrow(message);
  });
});

// An ending with spaces is no accepted extension, so it becomes part of the stem. In the last
// case, 39 letters plus `-b` make 41 characters; the cut at 40 leaves a trailing hyphen, which is
// removed again.
test.each([
  ['Report 최종.PDF', 'report-최종.pdf'],
  ['CON.txt', 'attachment-con.txt'],
  ['한글.txt'.normalize('NFD'), '한글.txt'],
  ['.env', 'env'],
  ['???.md', 'attachment-3.md'],
  ['notes.a very long ending', 'notes-a-very-long-ending'],
  [`${'a'.repeat(39)} b.txt`, `${'a'.repeat(39)}.txt`],
])('the file %j is saved as %s', (given, name) => {
  expect(safeGeneralFileName(given, 3)).toBe(name);
});

describe('saving', () => {
  let root: string;
  beforeEach(async () => {
    installNodeRunnerPlatform();
    root = await mkdtemp(join(tmpdir(), 'zolt-attachments-'));
  });
  afterEach(() => rm(root, { recursive: true, force: true }));

  test('never replaces a file, and reuses one with the same content', async () => {
    // The second photo gets `.png` from its media type, so it clashes with the first and, having
    // other content, becomes `my-photo-2.png`. `.png` has an empty stem and is named by position:
    // 3, not 4, since the text file is not counted among the images.
    const sent = [
      image('My Photo.PNG', 'a'),
      file('a.txt'),
      image('my photo.jpg', 'b'),
      image('.png', 'c'),
      image('CON.png'),
    ];
    const names = ['my-photo.png', 'my-photo-2.png', 'attachment-3.png', 'attachment-con.png'];
    for (const reused of [false, true]) {
      expect(await persistImageAttachments(root, sent)).toEqual(
        names.map((name) => ({
          relativePath: `images/${name}`,
          absolutePath: join(root, 'images', name),
          reused,
        })),
      );
    }
    expect(await readdir(root)).toEqual(['.history', 'images']);
    expect(await readFile(join(root, 'images/my-photo-2.png'), 'utf8')).toBe('b');
    expect((await stat(join(root, 'images'))).mode & 0o777).toBe(0o700);
    expect((await stat(join(root, 'images/my-photo.png'))).mode & 0o777).toBe(0o600);
  });

  // The first link leads to identical content and the second to nothing. Following links would
  // report a reusable file and a free name; `lstat` sees the links themselves, so both names are
  // taken.
  test('chooses another name if a symbolic link already has the name', async () => {
    await writeFile(join(root, 'mine.txt'), 'text');
    await mkdir(join(root, 'attachments'));
    await symlink(join(root, 'mine.txt'), join(root, 'attachments/a.txt'));
    await symlink(join(root, 'missing.txt'), join(root, 'attachments/a-2.txt'));
    const [saved] = await persistFileAttachmentsOrThrow(root, [file('a.txt')]);
    expect(saved).toMatchObject({ relativePath: 'attachments/a-3.txt', reused: false });
    expect(await readdir(root)).toEqual(['attachments', 'mine.txt']);
  });

  test('does not save through a linked folder: skips images, and throws for files', async () => {
    const outside = await mkdtemp(join(tmpdir(), 'zolt-outside-'));
    await symlink(outside, join(root, 'images'));
    await symlink(outside, join(root, 'attachments'));
    expect(await persistImageAttachments(root, [image('a')])).toEqual([]);
    await expect(persistFileAttachmentsOrThrow(root, [image('a'), file('a'), file('b')])).rejects.toThrow(
      '첨부 파일 2개 중 0개만 프로젝트에 안전하게 저장되어 메시지를 보내지 않았습니다.',
    );
    expect(await readdir(outside)).toEqual([]);
    await rm(outside, { recursive: true });
  });

  // Without a root nothing is saved. That is enough for zero expected files, but not for one.
  test('without a project, accepts a message with images but not with files', async () => {
    expect(await persistFileAttachmentsOrThrow('', [image('a')])).toEqual([]);
    await expect(persistFileAttachmentsOrThrow('', [file('a')])).rejects.toThrow('1개 중 0개');
  });
});
