/*
 * Runs hunks through planning and application and compares the resulting text, statuses and
 * conflict reasons with literal values. Cases that go through `applyAll` approve every hunk, so
 * one without effect there was held back by the plan as a conflict. The final case makes its own
 * decisions, to separate approval from conflict. The hunks are built with line numbers that count
 * from 1, while the plan works with indexes from 0.
 */
import { describe, expect, it } from 'vitest';
import { djb2 } from '../hash';
import {
  applyHunkPlan,
  type HunkDecisions,
  joinLinesPreserving,
  type PatchHunk,
  planHunkApplication,
  splitLinesPreserving,
} from './hunk-applier';

const FIVE_LINES = '1\n2\n3\n4\n5\n';

const hunk = (oldStartLine: number, oldLineCount: number, ...newLines: string[]): PatchHunk => ({
  oldStartLine,
  oldLineCount,
  newLines,
});

/**
 * Approves conflicted hunks as well, which is harmless because a conflict outranks an approval.
 * `conflicts` has one entry per hunk in the given order, undefined for a hunk that fits.
 */
function applyAll(base: string, hunks: PatchHunk[], baseHash?: string) {
  const plan = planHunkApplication(base, hunks, baseHash);
  const decisions: HunkDecisions = Object.fromEntries(plan.hunks.map(({ hunkId }) => [hunkId, 'apply']));
  const { content, results, changed } = applyHunkPlan(plan, decisions);
  return { content, changed, conflicts: results.map(({ conflictReason }) => conflictReason) };
}

// '\r\r\n' must split into two endings, '\r' and '\r\n'. The empty text gives no lines at all.
it.each(['', '\n', 'a', 'a\nb', 'a\r\n\rb\n\n', '\r\r\n'])('splits and joins %j without a change', (text) => {
  expect(joinLinesPreserving(splitLinesPreserving(text), text)).toBe(text);
});

describe('line endings', () => {
  // Only the last new line of a hunk takes the file's ending; those before it get '\n', hence
  // 'p\nq\r\n'. A base without a final ending gives a result without one, even after an append.
  it.each<[string, string, PatchHunk[], string]>([
    ['fills an empty text', '', [hunk(1, 0, 'a', 'b')], 'a\nb'],
    ['appends after a final ending', 'a\nb\n', [hunk(3, 0, 'x')], 'a\nb\nx\n'],
    ['appends on a line of its own', 'a\nb', [hunk(3, 0, 'c')], 'a\nb\nc'],
    ['replaces a last line without ending', 'a\nb', [hunk(2, 1, 'c')], 'a\nc'],
    ['removes a last line without ending', 'a\nb', [hunk(2, 1)], 'a'],
    ['ends the last new line like the file', 'x\r\ny\r\n', [hunk(1, 1, 'p', 'q')], 'p\nq\r\ny\r\n'],
    ['keeps lone carriage returns', 'a\rb', [hunk(2, 1, 'c')], 'a\rc'],
    ['replaces and appends at once', 'a\r\nb', [hunk(2, 1, 'B'), hunk(3, 0, 'c')], 'a\r\nB\r\nc'],
  ])('%s', (_, base, hunks, content) => {
    expect(applyAll(base, hunks)).toMatchObject({ content, changed: true });
  });
});

// The mark is taken off before the text is split, so the context 'a' matches the first line. It is
// put back at the end, replacing a mark that the new first line brought along.
it.each<[string, PatchHunk, string]>([
  ['above the first line', hunk(1, 0, '# new'), '\uFEFF# new\na\nb\n'],
  ['in place of the first line', { ...hunk(1, 1, 'x'), contextAfter: ['b'] }, '\uFEFFx\nb\n'],
  ['with a mark of its own', hunk(1, 1, '\uFEFFx'), '\uFEFFx\nb\n'],
  ['after a first line that is context', { ...hunk(2, 1, 'x'), contextBefore: ['a'] }, '\uFEFFa\nx\n'],
])('keeps one byte-order mark before a new line %s', (_, given, content) => {
  expect(applyAll('\uFEFFa\nb\n', [given])).toMatchObject({ content, changed: true });
});

describe('several hunks', () => {
  const overlap = 'overlaps with another hunk';

  it('takes all line numbers from the unchanged file', () => {
    const hunks = [hunk(1, 1, 'one', 'and a half'), hunk(2, 1), hunk(4, 2, 'four')];
    expect(applyAll(FIVE_LINES, hunks).content).toBe('one\nand a half\n3\nfour\n');
  });

  it('puts insertions above the replacement of the same line', () => {
    const insertion = hunk(3, 0, 'I1', 'I2');
    const replacement = hunk(3, 2, 'R');
    expect(applyAll(FIVE_LINES, [insertion, replacement]).content).toBe('1\n2\nI1\nI2\nR\n5\n');
    // Both hunks start at index 2 and the sort is stable, so the given order decides. With the
    // replacement first, its end 4 lies past the insertion's start 2, which counts as an overlap.
    expect(applyAll(FIVE_LINES, [replacement, insertion])).toEqual({
      content: FIVE_LINES,
      changed: false,
      conflicts: [overlap, overlap],
    });
    // Equal insertions are applied in the given order at the same index, so B pushes A down.
    expect(applyAll('x\n', [hunk(1, 0, 'A'), hunk(1, 0, 'B')]).content).toBe('B\nA\nx\n');
  });

  it('applies the hunks after a pair that overlaps', () => {
    // In indexes the ranges are 0–5, 1–2 and 3–4. C is compared only with its neighbour B, and 3
    // is not below 2, so C still applies although A would have covered it.
    const hunks = [hunk(1, 5, 'A'), hunk(2, 1, 'B'), hunk(4, 1, 'C')];
    expect(applyAll(FIVE_LINES, hunks)).toEqual({
      content: '1\n2\n3\nC\n5\n',
      changed: true,
      conflicts: [overlap, overlap, undefined],
    });
  });
});

describe('conflicts', () => {
  const outOfBounds = (start: number, count: number) =>
    `range out of bounds (oldStart=${start}, oldLineCount=${count}, fileLines=5)`;
  const noContext = 'context lines did not match the file';

  it.each<[PatchHunk, string | undefined]>([
    [hunk(7, 0, 'x'), outOfBounds(7, 0)],
    [hunk(5, 2, 'x'), outOfBounds(5, 2)],
    [hunk(0, 1, 'x'), outOfBounds(0, 1)],
    [hunk(3, -1, 'x'), outOfBounds(3, -1)],
    [{ ...hunk(3, 1), contextBefore: ['1', '2'], contextAfter: ['4', '5'] }, undefined],
    [{ ...hunk(1, 1), contextBefore: [], contextAfter: ['2'] }, undefined],
    [{ ...hunk(1, 1), contextBefore: ['0'] }, noContext],
    [{ ...hunk(3, 1), contextBefore: ['2 '] }, noContext],
    [{ ...hunk(5, 1), contextAfter: [''] }, noContext],
  ])('%j', (given, reason) => {
    expect(applyAll(FIVE_LINES, [given]).conflicts).toEqual([reason]);
  });

  it('refuses every hunk if the file has changed since it was read', () => {
    const hunks = [hunk(1, 1, 'x'), hunk(3, 1, 'y')];
    expect(applyAll(FIVE_LINES, hunks, djb2(FIVE_LINES)).changed).toBe(true);
    // The hash mismatch is reported for each hunk even though both would fit the text.
    expect(applyAll(FIVE_LINES, hunks, djb2('older'))).toEqual({
      content: FIVE_LINES,
      changed: false,
      conflicts: ['baseHash mismatch', 'baseHash mismatch'],
    });
  });
});

it('applies approved hunks only', () => {
  const plan = planHunkApplication(FIVE_LINES, [hunk(1, 1, 'a'), hunk(2, 1, 'b'), hunk(3, 1, 'c')]);
  // `hunk_3` has no decision and so counts as rejected.
  const { content, results } = applyHunkPlan(plan, { hunk_1: 'reject', hunk_2: 'apply' });
  expect(content).toBe('1\nb\n3\n4\n5\n');
  expect(results.map(({ status }) => status)).toEqual(['rejected', 'applied', 'rejected']);
});
