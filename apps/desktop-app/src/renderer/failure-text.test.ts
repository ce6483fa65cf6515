import { type Failure, failureError } from '@zolt/agent-protocol/failures';
import { translate } from '@zolt/agent-runtime/i18n/catalog';
import { expect, test, vi } from 'vitest';
import { failureText } from './failure-text';

const tooLarge: Failure = { code: 'fileTooLargeToPublish', file: 'my film.mp4', size: '30.0', max: 5 };

test.each([
  [
    failureError('파일이 너무 큽니다: my film.mp4 — 30.0MB', tooLarge),
    'my film.mp4 is 30.0 MB. The limit for published files is 5 MB. Make the file smaller or take it out, then try again.',
  ],
  [{ name: 'a.txt', reason: '빈 파일이에요.', failure: { code: 'fileEmpty' } }, 'The file is empty.'],
  [new Error("Cannot read properties of null (reading 'slug')"), 'Something went wrong. Try again.'],
  [
    { errorMessage: 'ZOLT Cloud v2 request failed: 418 {"error":"teapot"}' },
    'Something went wrong. Try again.',
  ],
])('%o', (told, text) => {
  const log = vi.spyOn(console, 'error').mockReturnValue();
  expect(failureText((key, params) => translate('en', key, params), told)).toBe(text);
  expect(log.mock.calls.flat().includes(told)).toBe(text.startsWith('Something'));
});
