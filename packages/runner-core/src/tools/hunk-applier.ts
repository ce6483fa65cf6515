import { djb2 } from '../hash';

/** Replaces consecutive lines. Line numbers are those of the file as the agent last read it. */
export interface PatchHunk {
  /** Counts from 1. A pure insertion goes before this line. */
  oldStartLine: number;
  oldLineCount: number;
  /** Without line endings. */
  newLines: string[];
  contextBefore?: string[];
  contextAfter?: string[];
}

export interface LineEntry {
  text: string;
  /** Empty only on a last line that has no ending. */
  eol: '\n' | '\r\n' | '\r' | '';
}

export interface PlannedHunk {
  hunkId: string;
  /** Index of the first replaced line. */
  oldStart: number;
  /** Index just past the replaced lines. */
  oldEnd: number;
  newLines: string[];
  /** The replaced lines; empty when the range lies outside the file. */
  oldLines: string[];
  conflicted: boolean;
  conflictReason?: string;
}

export interface HunkPlan {
  baseContent: string;
  baseHash: string;
  baseHashMismatch: boolean;
  /** In the order in which they were given. */
  hunks: PlannedHunk[];
}

/** Keyed by hunk id. A hunk without a decision is rejected. */
export type HunkDecisions = Readonly<Record<string, 'apply' | 'reject'>>;

export interface HunkResult {
  hunkId: string;
  status: 'applied' | 'rejected' | 'conflicted';
  conflictReason?: string;
}

export interface HunkApplyResult {
  content: string;
  /** In the order of the plan. */
  results: HunkResult[];
  /** Whether any hunk was applied, even if the text stayed the same. */
  changed: boolean;
}

/** The byte-order mark at the beginning of some files is not part of their first line. */
const BYTE_ORDER_MARK = /^\uFEFF?/;

/**
 * Checks whether each hunk fits the text. A hunk applies at exactly the line it names or not at all: no other position
 * is tried.
 */
export function planHunkApplication(
  baseContent: string,
  hunks: readonly PatchHunk[],
  expectedBaseHash?: string,
): HunkPlan {
  const baseHash = djb2(baseContent);
  const baseHashMismatch = expectedBaseHash !== undefined && expectedBaseHash !== baseHash;
  const lines = splitLinesPreserving(baseContent.replace(BYTE_ORDER_MARK, ''));
  const planned = hunks.map((hunk, index): PlannedHunk => {
    const oldStart = hunk.oldStartLine - 1;
    const oldEnd = oldStart + hunk.oldLineCount;
    const isInside = oldStart >= 0 && oldEnd <= lines.length && hunk.oldLineCount >= 0;
    const range = { oldStart, oldEnd, isInside };
    const conflictReason = baseHashMismatch ? 'baseHash mismatch' : findConflict(lines, hunk, range);
    return {
      hunkId: hunkIdAt(index),
      oldStart,
      oldEnd,
      newLines: [...hunk.newLines],
      oldLines: isInside ? lines.slice(oldStart, oldEnd).map(({ text }) => text) : [],
      conflicted: conflictReason !== undefined,
      ...(conflictReason !== undefined && { conflictReason }),
    };
  });
  markOverlaps(planned);
  return { baseContent, baseHash, baseHashMismatch, hunks: planned };
}

export function applyHunkPlan(plan: HunkPlan, decisions: HunkDecisions = {}): HunkApplyResult {
  const results = plan.hunks.map(({ hunkId, conflicted, conflictReason }): HunkResult => {
    const approved = decisions[hunkId] === 'apply' ? 'applied' : 'rejected';
    return {
      hunkId,
      status: conflicted ? 'conflicted' : approved,
      ...(conflictReason !== undefined && { conflictReason }),
    };
  });
  const applied = plan.hunks.filter((_, index) => results[index]?.status === 'applied');
  const [mark = ''] = BYTE_ORDER_MARK.exec(plan.baseContent) ?? [];
  const base = plan.baseContent.slice(mark.length);
  const lines = applied.sort(fromBottomToTop).reduce(replaceLines, splitLinesPreserving(base));
  const text = joinLinesPreserving(lines, base);
  const content = mark ? text.replace(BYTE_ORDER_MARK, mark) : text; // the new first line may have a mark of its own
  return { content, results, changed: applied.length > 0 };
}

export function hunkIdAt(index: number): string {
  return `hunk_${index + 1}`;
}

export function splitLinesPreserving(content: string): LineEntry[] {
  const lines: LineEntry[] = [];
  let start = 0;
  for (const { 0: eol, index } of content.matchAll(/\r\n|\n|\r/g)) {
    lines.push({ text: content.slice(start, index), eol: eol as LineEntry['eol'] });
    start = index + eol.length;
  }
  if (start < content.length) lines.push({ text: content.slice(start), eol: '' });
  return lines;
}

/** Joins the lines. Removes the final line ending if `base` has none. */
export function joinLinesPreserving(lines: readonly LineEntry[], base: string): string {
  const joined = lines.map(({ text, eol }) => text + eol).join('');
  return /[\r\n]$/.test(base) ? joined : joined.replace(/(?:\r\n|\n|\r)$/, '');
}

/** Compares exactly, white space included. */
export function contextMatches(
  fileLines: readonly LineEntry[],
  oldStart: number,
  oldEnd: number,
  contextBefore: readonly string[] = [],
  contextAfter: readonly string[] = [],
): boolean {
  const matchesAt = (context: readonly string[], start: number) =>
    context.every((text, offset) => fileLines[start + offset]?.text === text);
  return matchesAt(contextBefore, oldStart - contextBefore.length) && matchesAt(contextAfter, oldEnd);
}

/**
 * Returns the line ending for the last new line of a hunk: that of the line above, or else the first one in the file.
 */
export function preferredEol(
  lines: readonly LineEntry[],
  { oldStart }: Pick<PlannedHunk, 'oldStart'>,
): LineEntry['eol'] {
  return lines[oldStart - 1]?.eol || lines.find(({ eol }) => eol)?.eol || '\n';
}

function findConflict(
  lines: readonly LineEntry[],
  { oldStartLine, oldLineCount, contextBefore, contextAfter }: PatchHunk,
  { oldStart, oldEnd, isInside }: { oldStart: number; oldEnd: number; isInside: boolean },
): string | undefined {
  if (!isInside) {
    return `range out of bounds (oldStart=${oldStartLine}, oldLineCount=${oldLineCount}, fileLines=${lines.length})`;
  }
  const matches = contextMatches(lines, oldStart, oldEnd, contextBefore, contextAfter);
  return matches ? undefined : 'context lines did not match the file';
}

/** Compares neighbours only: a hunk that overlaps any later hunk also overlaps the next one. */
function markOverlaps(hunks: readonly PlannedHunk[]): void {
  const candidates = hunks.filter(({ conflicted }) => !conflicted).sort((a, b) => a.oldStart - b.oldStart);
  for (const [index, hunk] of candidates.entries()) {
    const previous = candidates[index - 1];
    if (!previous || hunk.oldStart >= previous.oldEnd) continue;
    for (const conflicting of [previous, hunk]) {
      conflicting.conflicted = true;
      conflicting.conflictReason = 'overlaps with another hunk';
    }
  }
}

/**
 * Sorts hunks from the bottom up, so that applying one does not shift the lines of the next. Insertions end up above a
 * replacement of the same line.
 */
function fromBottomToTop(a: PlannedHunk, b: PlannedHunk): number {
  return b.oldStart - a.oldStart || b.oldEnd - a.oldEnd;
}

function replaceLines(lines: LineEntry[], hunk: PlannedHunk): LineEntry[] {
  const eol = preferredEol(lines, hunk);
  const above = lines.slice(0, hunk.oldStart);
  const last = above.at(-1);
  if (last && !last.eol) above[above.length - 1] = { ...last, eol };
  const inserted = hunk.newLines.map((text, index): LineEntry => {
    return { text, eol: index === hunk.newLines.length - 1 ? eol : '\n' };
  });
  return above.concat(inserted, lines.slice(hunk.oldEnd));
}
