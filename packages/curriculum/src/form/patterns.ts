export const NOT_EMPTY = String.raw`\S`;

/** Matches a file that contains all pieces. Anchored at the start of the file, so that checking long pages is fast. */
export function holdsAll(...pieces: readonly string[]): string {
  return String.raw`(?<![\s\S])${pieces.map((piece) => String.raw`(?=[\s\S]*${piece})`).join('')}`;
}

/** How far into a section a check searches. */
const WINDOW_CHARS = 20_000;

/** Patterns for a page whose sections carry the pack's reserved ids, such as "ds-first". */
export function sectionPatterns(prefix: string, names: readonly string[]) {
  const anySection = marker(`${prefix}-(?:${names.join('|')})`);
  const within = (windowChars: number, ...ends: string[]) =>
    String.raw`(?:(?!${[anySection, ...ends].join('|')})[\s\S]){0,${windowChars}}?`;
  return {
    /** Matches if the page has the section; a link to it does not count. */
    has: (name: string) => marker(`${prefix}-${name}`),
    /** Matches if the section contains the piece. */
    holds: (name: string, piece: string, windowChars = WINDOW_CHARS) =>
      `${marker(`${prefix}-${name}`)}${within(windowChars)}${piece}`,
    /**
     * Matches if the section contains both pieces in this order. The search for `then` stops at the next `first`, so
     * that checking long pages is fast.
     */
    holdsInOrder: (name: string, first: string, then: string) =>
      marker(`${prefix}-${name}`) + within(WINDOW_CHARS) + first + within(WINDOW_CHARS, first) + then,
    /** Matches if the section contains all pieces, in any order. */
    holdsAll: (name: string, pieces: readonly string[], windowChars = WINDOW_CHARS) =>
      marker(`${prefix}-${name}`) + pieces.map((piece) => `(?=${within(windowChars)}${piece})`).join(''),
    /**
     * Append this to `has` or `holdsAll`. Matches if the section contains none of the pieces, and is no longer than
     * `windowChars`.
     */
    without: (pieces: readonly string[], windowChars = WINDOW_CHARS) =>
      String.raw`(?:(?!${[anySection, ...pieces].join('|')})[\s\S]){0,${windowChars}}(?:${anySection}|(?![\s\S]))`,
  };
}

function marker(id: string): string {
  return String.raw`id=["']?${id}["'\s>]`;
}
