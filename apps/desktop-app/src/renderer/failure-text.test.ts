import { translate } from '@zolt/agent-runtime/i18n/catalog';
import { expect, test } from 'vitest';
import { failureText } from './failure-text';

test.each([
  [
    'ZOLT Cloud v2 request failed: 429 quota_exceeded',
    'Your credits are used up. You can see your limit in Settings.',
  ],
  ['blob_upload_unreachable', "Can't reach Zolt. Check your internet connection and try again."],
  [
    'ENOSPC: no space left on device, write',
    "This computer's disk is full. Delete something you don't need, then try again.",
  ],
  ['http_404: There is no such project.', 'This project is no longer in the cloud.'],
  [
    '파일이 너무 큽니다: my film.mp4 — 30.0MB (배포 1파일 최대 5MB). 이미지를 줄이거나 압축해 주세요.',
    'my film.mp4 has 30.0 MB, and a published file can have 5 MB at most. Make it smaller or take it out, then try again.',
  ],
  [
    '파일이 너무 큽니다: a.mp4 — 6.0MB (배포 1파일 최대 5MB). 이미지를 줄이거나 압축해 주세요. 그 밖의 큰 파일: b.mp4, c.png',
    'a.mp4 has 6.0 MB, and a published file can have 5 MB at most. These are too large as well: b.mp4, c.png. Make them smaller or take them out, then try again.',
  ],
  ['Maze is too big', 'Maze is too big'],
])('%s', (message, text) => {
  expect(failureText((key, params) => translate('en', key, params), new Error(message))).toBe(text);
});
