import { expect, test } from 'vitest';
import { isForStudent } from './tool-row';

test.each([
  ["Cannot read '그림.png': no such file", 'en', true],
  ["Cannot read '그림.png': no such file", 'ko', false],
  ['이미지 서버가 빈 응답을 반환했어요.', 'ko', true],
  ['이미지 서버가 빈 응답을 반환했어요.', 'en', false],
  ['로그인되어 있지 않아요. 사용자에게 앱에서 로그인해 달라고 안내하세요.', 'ko', false],
  ['{"error":"too_large"}', 'en', false],
  ['Invalid input for fill_blanks: $: missing required field "lines"', 'en', false],
  ["Failed to read 'a_b.txt': ENOENT: no such file or directory", 'en', false],
  ["Failed to read 'a_b.txt': it is too large", 'en', true],
] as const)('%j makes sense to a student with the language %s: %s', (reason, locale, isIt) => {
  expect(isForStudent(reason, locale)).toBe(isIt);
});
