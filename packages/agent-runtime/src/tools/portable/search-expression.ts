import { RE2JS } from 're2js';
import { affordableLength, escapeRegex } from './patterns';
import type { SearchClock } from './search-clock';

export interface ExpressionInput {
  query: string;
  regex?: boolean;
  wholeWord?: boolean;
  caseSensitive?: boolean;
  multiline?: boolean;
}

export interface SearchHits {
  /** All lines of the text. May be empty if there are no hits. */
  lines: string[];
  /** Indexes of the matching lines, in ascending order. */
  hits: number[];
  /**
   * Length of the longest line or text that was skipped because searching it would block the app. 0 if nothing was
   * skipped.
   */
  skippedLength: number;
  /** False if the whole text was skipped. */
  isSearched: boolean;
}

/** Korean queries ignore `wholeWord`: `\b` does not recognise Korean letters, and particles join the word anyway. */
const HANGUL = /\p{Script=Hangul}/u;

export type SearchExpression = (text: string, clock: SearchClock) => Promise<SearchHits>;

interface Engine {
  /** Length of the longest text that the engine can search without blocking the app. */
  maxChars: number;
  /** Quickly rules out most files. May return true for a text without a match. */
  mayMatch(text: string): boolean;
  test(line: string): boolean;
  /** Positions where matches begin, in ascending order. */
  startsIn(text: string): Iterable<number>;
}

/** Throws if the query is not a valid regular expression. */
export function compileSearch(input: ExpressionInput): SearchExpression {
  const engine = input.regex ? linearTimeEngine(input) : literalEngine(input);
  const queryHasCarriageReturn = /\r|\\r/.test(input.query);

  return async (text, clock) => {
    // Without this, `$` and `\n` would not match the line endings of Windows files.
    const searched = input.multiline && !queryHasCarriageReturn ? text.replaceAll('\r\n', '\n') : text;
    if (input.multiline && searched.length > engine.maxChars) {
      return { lines: [], hits: [], skippedLength: searched.length, isSearched: false };
    }
    if (!engine.mayMatch(searched)) return { lines: [], hits: [], skippedLength: 0, isSearched: true };
    const lines = text.split(/\r?\n/);
    if (!input.multiline) return matchingLines(engine, lines, clock);
    return { lines, hits: await linesOfMatches(engine, searched, clock), skippedLength: 0, isSearched: true };
  };
}

async function matchingLines(engine: Engine, lines: string[], clock: SearchClock): Promise<SearchHits> {
  const hits: number[] = [];
  let skippedLength = 0;
  for (const [index, line] of lines.entries()) {
    if (line.length > engine.maxChars) skippedLength = Math.max(skippedLength, line.length);
    else if (engine.test(line)) hits.push(index);
    if (clock.isPauseDue() && !(await clock.pause())) break;
  }
  const isSearched =
    skippedLength === 0 || lines.some(({ length }) => length > 0 && length <= engine.maxChars);
  return { lines, hits, skippedLength, isSearched };
}

async function linesOfMatches(engine: Engine, text: string, clock: SearchClock): Promise<number[]> {
  const hits: number[] = [];
  let line = 0;
  let lineEnd = text.indexOf('\n');
  for (const start of engine.startsIn(text)) {
    while (lineEnd !== -1 && lineEnd < start) {
      line++;
      lineEnd = text.indexOf('\n', lineEnd + 1);
    }
    if (hits.at(-1) !== line) hits.push(line);
    if (clock.isPauseDue() && !(await clock.pause())) break;
  }
  return hits;
}

/** Searches with RE2, because a regular expression from the model could make the built-in `RegExp` hang. */
function linearTimeEngine({ query, wholeWord, caseSensitive, multiline }: ExpressionInput): Engine {
  const hasBoundaries = !HANGUL.test(query);
  const source = RE2JS.translateRegExp(hasBoundaries ? query : withoutBoundaries(query));
  const flags = (caseSensitive ? 0 : RE2JS.CASE_INSENSITIVE) | (multiline ? RE2JS.MULTILINE : 0);
  const expression = RE2JS.compile(wholeWord && hasBoundaries ? `\\b(?:${source})\\b` : source, flags);
  return {
    maxChars: affordableLength(expression),
    mayMatch: (text) => !multiline || expression.test(text),
    test: (text) => expression.test(text),
    *startsIn(text) {
      const matcher = expression.matcher(text);
      while (matcher.find()) yield matcher.start();
    },
  };
}

/** Searches for plain text with the built-in `RegExp`, which is several times faster than RE2 and cannot hang here. */
function literalEngine({ query, wholeWord, caseSensitive }: ExpressionInput): Engine {
  const literal = escapeRegex(query);
  const source = wholeWord && !HANGUL.test(query) ? `\\b${literal}\\b` : literal;
  const flags = caseSensitive ? '' : 'i';
  const single = new RegExp(source, flags);
  const every = new RegExp(source, `${flags}g`);
  // Compares in upper case, like `RegExp`. In lower case, some Greek words would be missed, because Σ has two
  // lower-case forms.
  const fold = (text: string) => (caseSensitive ? text : text.toUpperCase());
  const folded = fold(query);
  return {
    maxChars: Number.POSITIVE_INFINITY,
    mayMatch: (text) => fold(text).includes(folded),
    test: (line) => single.test(line),
    *startsIn(text) {
      for (const { index } of text.matchAll(every)) yield index;
    },
  };
}

function withoutBoundaries(expression: string): string {
  return expression.replace(/\\./gs, (token) => (token === '\\b' ? '' : token));
}
