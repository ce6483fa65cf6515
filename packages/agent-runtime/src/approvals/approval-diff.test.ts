/*
 * Checks the diffs on approval cards, from the comparison of lines through the folding of
 * unchanged ones to the cut at the line limit. Most tests turn the lines into texts with a leading
 * sign, so that the expected values read like a diff.
 */
import { expect, test } from 'vitest';
import { buildApprovalDiff, diffLines, summarize } from './approval-diff';

const numbered = (count: number) => Array.from({ length: count }, (_, index) => `${index + 1}\n`).join('');
const SIGNS = { add: '+', remove: '-', context: ' ', meta: '@' };
const show = (diff: ReturnType<typeof summarize> | null) =>
  diff?.lines.map(({ kind, text }) => SIGNS[kind] + text);

test.each([
  ['removals come first', 'a\nb\nc\n', 'a\nx\nc\ny\n', [' a', '-b', '+x', ' c', '+y']],
  ['line ends do not count', 'a\r\nb', 'a\nb\n', [' a', ' b']],
  ['a lone carriage return ends no line', 'a\rb', 'a\nb', ['-a\rb', '+a', '+b']],
])('%s', (_, before, after, expected) => {
  expect(diffLines(before, after).map(({ kind, text }) => SIGNS[kind] + text)).toEqual(expected);
});

test('shows three unchanged lines around each change, and collapses the others', () => {
  const change = (...lines: number[]) =>
    lines.reduce((text, line) => text.replace(`\n${line}\n`, '\nnew\n'), numbered(30));
  expect(show(summarize('a', diffLines(numbered(30), change(10))))).toEqual([
    '@… 6줄 생략',
    ' 7',
    ' 8',
    ' 9',
    '-10',
    '+new',
    ' 11',
    ' 12',
    ' 13',
    '@… 17줄 생략',
  ]);
  const foldsBetween = (second: number) =>
    show(summarize('a', diffLines(numbered(30), change(10, second))))?.filter((line) => line.startsWith('@'));
  expect(foldsBetween(17)).toHaveLength(2);
  expect(foldsBetween(18)).toContain('@… 1줄 생략');
});

test('cuts the diff of a new file after 160 lines, and collapses an unchanged file into one line', () => {
  const write = (before: string | null) =>
    buildApprovalDiff('workspace_write', { file_path: 'a.txt', content: numbered(200) }, () => before);
  // A missing file compares as an empty text with no lines, so all 200 lines are additions: 160
  // are shown and 40 hidden.
  expect(write(null)).toMatchObject({ path: 'a.txt', hiddenLines: 40, added: 200, removed: 0 });
  expect(write(null)?.lines).toHaveLength(160);
  expect(write(numbered(200))).toMatchObject({ hiddenLines: 0, added: 0, removed: 0 });
  expect(show(write(numbered(200)))).toEqual(['@… 200줄 생략']);
});

test('texts of more than 2,000 lines are not compared', () => {
  expect(show(summarize('a', diffLines('x', numbered(2_001))))).toEqual(['@파일 전체 교체 (1줄 → 2001줄)']);
  // Exactly 2,000 lines are still compared.
  expect(summarize('a', diffLines('x', numbered(2_000))).added).toBe(2_000);
});

test('shows the old and new text of an edit, and says if all matches are replaced', () => {
  const input = { file_path: 'a.txt', old_string: 'a', new_string: numbered(200), replace_all: true };
  const diff = buildApprovalDiff('workspace_edit', input, () => 'unused');
  expect(show(diff)?.slice(0, 3)).toEqual(['@이 파일의 모든 일치 항목에 적용됩니다', '-a', '+1']);
  // The edit yields 201 lines, cut to 160; the note is put in front afterwards and makes it 161.
  expect(diff?.lines).toHaveLength(161);
});

test.each([
  ['terminal_run', { file_path: 'a', content: '' }],
  ['workspace_write', { content: '' }],
  ['workspace_write', { file_path: 'a', content: 1 }],
  ['workspace_edit', { file_path: 'a', old_string: 'a' }],
  ['workspace_edit', null],
])('no diff for %s with %j', (toolName, input) => {
  expect(buildApprovalDiff(toolName, input, () => '')).toBeNull();
});
