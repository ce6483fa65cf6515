import { expect, test } from 'vitest';
import { type CatalogueKey, messages, translate } from './catalog';

test('both languages of every text are written and take the same placeholders', () => {
  const placeholders = (text: string) => (text.match(/\{[^}]*\}/g) ?? []).sort();
  for (const [key, { ko, en }] of Object.entries(messages)) {
    expect(ko.trim(), key).not.toBe('');
    expect(en.trim(), key).not.toBe('');
    expect(placeholders(ko), key).toEqual(placeholders(en));
  }
});

test.each([
  ['en', 'conflict.keepLocal', undefined, 'Keep local'],
  ['ja', 'conflict.keepLocal', undefined, '로컬 살리기'],
  ['en', 'stream.toolWithArg', { arg: 'a.html', tool: 'Read file' }, 'Read file · a.html…'],
  ['ko', 'stream.toolWithArg', { arg: 'a.html', tool: '파일 읽기' }, 'a.html · 파일 읽기 중…'],
  ['en', 'update.downloading', { v: '', percent: 40 }, 'Downloading update · 40%'],
  ['en', 'stream.readCount', { n: 1 }, '1 file read'],
  ['en', 'approvalDiff.replaced', { before: 1, after: 2 }, 'Replaces the whole file (1 line → 2 lines)'],
  ['en', 'approvalDiff.more', { count: 1 }, '… 1 more line'],
  ['en', 'approvalDiff.more', undefined, '… {count} more lines'],
  ['en', 'approvalInput.command', { command: "echo $& $1 $' {x}" }, "Command: echo $& $1 $' {x}"],
  ['en', 'no.such.key', undefined, 'no.such.key'],
  ['en', 'constructor', undefined, 'constructor'],
])('returns the text for locale %s, key %s and parameters %o', (locale, key, params, text) => {
  expect(translate(locale, key as CatalogueKey, params)).toBe(text);
});
