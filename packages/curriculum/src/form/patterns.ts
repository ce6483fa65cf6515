/** Something that is not blank. */
export const NOT_EMPTY = String.raw`\S`;

/** Pieces that all stand somewhere in the file. Tried at its start only, so that a long page costs no more. */
export function holdsAll(...pieces: readonly string[]): string {
  return String.raw`(?<![\s\S])${pieces.map((piece) => String.raw`(?=[\s\S]*${piece})`).join('')}`;
}

/** How far into a section a check looks. */
const WINDOW_CHARS = 20_000;

/** Patterns for a page whose sections carry the pack's reserved ids, such as "ds-first". */
export function sectionPatterns(prefix: string, names: readonly string[]) {
  const anySection = marker(`${prefix}-(?:${names.join('|')})`);
  const within = (windowChars: number, ...ends: string[]) =>
    String.raw`(?:(?!${[anySection, ...ends].join('|')})[\s\S]){0,${windowChars}}?`;
  return {
    /** The section stands on the page; a link to it does not count. */
    has: (name: string) => marker(`${prefix}-${name}`),
    /** The piece stands in the section, before the next one begins. */
    holds: (name: string, piece: string, windowChars = WINDOW_CHARS) =>
      `${marker(`${prefix}-${name}`)}${within(windowChars)}${piece}`,
    /** The second piece stands in the section after the first, each of which is tried once: a long page costs no more. */
    holdsInOrder: (name: string, first: string, then: string) =>
      marker(`${prefix}-${name}`) + within(WINDOW_CHARS) + first + within(WINDOW_CHARS, first) + then,
    /** The pieces stand in the section in any order. */
    holdsAll: (name: string, pieces: readonly string[], windowChars = WINDOW_CHARS) =>
      marker(`${prefix}-${name}`) + pieces.map((piece) => `(?=${within(windowChars)}${piece})`).join(''),
    /** Follows a section's marker: none of the pieces stands in the section, all of which is looked at. */
    without: (pieces: readonly string[], windowChars = WINDOW_CHARS) =>
      String.raw`(?:(?!${[anySection, ...pieces].join('|')})[\s\S]){0,${windowChars}}(?:${anySection}|(?![\s\S]))`,
  };
}

function marker(id: string): string {
  return String.raw`id=["']?${id}["'\s>]`;
}
