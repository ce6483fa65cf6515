import { isRecord } from '@zolt/agent-protocol/records';
import type { ApprovalDiff, ApprovalDiffLine, ApprovalDiffNote } from '../protocol/cards';

/** Limit for the lines of a diff on an approval card. */
export const MAX_DIFF_LINES = 160;
/** Unchanged lines shown on each side of a change. */
export const CONTEXT = 3;
/** Texts with more lines than this are not compared line by line. */
export const MAX_COMPARE_LINES = 2_000;

/**
 * Returns the diff of a `workspace_write` or `workspace_edit` call, or null for any other call. `readFile` returns the
 * current text of a project file, or null if there is none.
 */
export function buildApprovalDiff(
  toolName: string,
  input: unknown,
  readFile: (path: string) => string | null,
): ApprovalDiff | null {
  if (!isRecord(input)) return null;
  const { file_path: path, content, old_string, new_string, replace_all } = input;
  if (typeof path !== 'string' || path === '') return null;

  if (toolName === 'workspace_write' && typeof content === 'string') {
    return summarize(path, diffLines(readFile(path) ?? '', content));
  }
  if (toolName === 'workspace_edit' && typeof old_string === 'string' && typeof new_string === 'string') {
    const diff = summarize(path, diffLines(old_string, new_string));
    if (replace_all === true)
      diff.lines.unshift(meta('이 파일의 모든 일치 항목에 적용됩니다', { says: 'everywhere' }));
    return diff;
  }
  return null;
}

export function diffLines(before: string, after: string): ApprovalDiffLine[] {
  const old = splitLines(before);
  const fresh = splitLines(after);
  if (Math.max(old.length, fresh.length) > MAX_COMPARE_LINES) {
    const text = `파일 전체 교체 (${old.length}줄 → ${fresh.length}줄)`;
    return [meta(text, { says: 'replaced', before: old.length, after: fresh.length })];
  }

  const commonFrom = commonLengths(old, fresh);
  const lines: ApprovalDiffLine[] = [];
  let i = 0;
  let j = 0;
  while (i < old.length || j < fresh.length) {
    const removed = old[i];
    const added = fresh[j];
    if (removed !== undefined && removed === added) {
      lines.push({ kind: 'context', text: removed });
      i++;
      j++;
    } else if (
      removed !== undefined &&
      (added === undefined || commonFrom(i + 1, j) >= commonFrom(i, j + 1))
    ) {
      lines.push({ kind: 'remove', text: removed });
      i++;
    } else if (added !== undefined) {
      lines.push({ kind: 'add', text: added });
      j++;
    }
  }
  return lines;
}

/** Collapses each run of lines that are not near a change into one line. */
export function collapseContext(lines: readonly ApprovalDiffLine[]): ApprovalDiffLine[] {
  const near = new Set<number>();
  for (const [index, { kind }] of lines.entries()) {
    if (kind === 'context') continue;
    for (let offset = -CONTEXT; offset <= CONTEXT; offset++) near.add(index + offset);
  }

  const folded: ApprovalDiffLine[] = [];
  let omitted = 0;
  const closeGap = () => {
    if (omitted > 0) folded.push(meta(`… ${omitted}줄 생략`, { says: 'omitted', count: omitted }));
    omitted = 0;
  };
  for (const [index, line] of lines.entries()) {
    if (near.has(index)) {
      closeGap();
      folded.push(line);
    } else {
      omitted++;
    }
  }
  closeGap();
  return folded;
}

export function summarize(path: string, lines: readonly ApprovalDiffLine[]): ApprovalDiff {
  const folded = collapseContext(lines);
  return {
    path,
    lines: folded.slice(0, MAX_DIFF_LINES),
    hiddenLines: Math.max(0, folded.length - MAX_DIFF_LINES),
    added: lines.filter(({ kind }) => kind === 'add').length,
    removed: lines.filter(({ kind }) => kind === 'remove').length,
  };
}

function splitLines(text: string): string[] {
  const lines = text.split(/\r?\n/);
  if (lines.at(-1) === '') lines.pop();
  return lines;
}

/**
 * Returns a function for the length of the longest common subsequence of the old lines from `i` on and the new lines
 * from `j` on.
 */
function commonLengths(
  oldLines: readonly string[],
  freshLines: readonly string[],
): (i: number, j: number) => number {
  // Replaces the lines with numbers: each old line is compared with each new one, and numbers compare much faster.
  const numbers = new Map([...oldLines, ...freshLines].map((line, index) => [line, index]));
  const old = oldLines.map((line) => numbers.get(line));
  const fresh = freshLines.map((line) => numbers.get(line));
  const width = fresh.length + 1;
  const table = new Uint16Array((old.length + 1) * width);
  const at = (i: number, j: number) => table[i * width + j] ?? 0;
  for (let i = old.length - 1; i >= 0; i--) {
    for (let j = fresh.length - 1; j >= 0; j--) {
      table[i * width + j] =
        old[i] === fresh[j] ? at(i + 1, j + 1) + 1 : Math.max(at(i + 1, j), at(i, j + 1));
    }
  }
  return at;
}

function meta(text: string, note: ApprovalDiffNote): ApprovalDiffLine {
  return { kind: 'meta', text, note };
}
