/**
 * Merges two edited versions of `base`. Where both changed the same lines, the result holds both versions, `theirs`
 * first. Lines that both share at the beginning or the end are not repeated.
 */
export function mergeTexts(base: string, theirs: string, mine: string): string {
  if (theirs === base || mine.includes(theirs)) return mine;
  const lines = base.split('\n');
  const changes = [changeOf(lines, theirs.split('\n')), changeOf(lines, mine.split('\n'))];
  const [first, second] = changes.sort((a, b) => a.from - b.from || a.to - b.to) as [Change, Change];
  if (first.to <= second.from && first.from < second.to) {
    const between = lines.slice(first.to, second.from);
    const after = lines.slice(second.to);
    return [...lines.slice(0, first.from), ...first.lines, ...between, ...second.lines, ...after].join('\n');
  }
  return uniteLines(theirs.split('\n'), mine.split('\n')).join('\n');
}

/** Replaces the lines of the old text from index `from` up to, but not including, `to`. */
interface Change {
  from: number;
  to: number;
  lines: string[];
}

function changeOf(before: readonly string[], after: readonly string[]): Change {
  const { start, end } = sharedEnds(before, after);
  return { from: start, to: before.length - end, lines: after.slice(start, after.length - end) };
}

function uniteLines(theirs: readonly string[], mine: readonly string[]): string[] {
  const { start, end } = sharedEnds(theirs, mine);
  return [...theirs.slice(0, theirs.length - end), ...mine.slice(start)];
}

/** Counts the lines that two texts share at the start, and those that they share at the end of the remaining lines. */
function sharedEnds(one: readonly string[], other: readonly string[]): { start: number; end: number } {
  const length = Math.min(one.length, other.length);
  let start = 0;
  while (start < length && one[start] === other[start]) start++;
  let end = 0;
  while (end < length - start && one.at(-1 - end) === other.at(-1 - end)) end++;
  return { start, end };
}
