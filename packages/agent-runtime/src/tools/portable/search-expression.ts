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
  /** Empty when nothing was found. */
  lines: string[];
  /** Indexes of the lines on which the expression matches, in ascending order. */
  hits: number[];
  /** The length of the longest part that was left out, being too long for the expression. */
  leftOut: number;
  /** Whether anything was searched at all. */
  isSearched: boolean;
}

/** To an expression these are no letters, so a word of them has no boundary; in Korean, particles follow it anyway. */
const HANGUL = /\p{Script=Hangul}/u;

export type SearchExpression = (text: string, clock: SearchClock) => Promise<SearchHits>;

interface Engine {
  /** Of a text that it takes at once. */
  maxChars: number;
  /** May say yes to a text without a match; a cheap way to leave most files alone. */
  mayMatch(text: string): boolean;
  test(line: string): boolean;
  /** Where the matches begin, in ascending order. */
  startsIn(text: string): Iterable<number>;
}

/** Throws when the query is no valid expression. */
export function compileSearch(input: ExpressionInput): SearchExpression {
  const engine = input.regex ? linearTimeEngine(input) : literalEngine(input);
  const seesCarriageReturns = /\r|\\r/.test(input.query);

  return async (text, clock) => {
    // So that "$" and "\n" find the line ends of files written on Windows too.
    const searched = input.multiline && !seesCarriageReturns ? text.replaceAll('\r\n', '\n') : text;
    if (input.multiline && searched.length > engine.maxChars) {
      return { lines: [], hits: [], leftOut: searched.length, isSearched: false };
    }
    if (!engine.mayMatch(searched)) return { lines: [], hits: [], leftOut: 0, isSearched: true };
    const lines = text.split(/\r?\n/);
    if (!input.multiline) return matchingLines(engine, lines, clock);
    return { lines, hits: await linesOfMatches(engine, searched, clock), leftOut: 0, isSearched: true };
  };
}

async function matchingLines(engine: Engine, lines: string[], clock: SearchClock): Promise<SearchHits> {
  const hits: number[] = [];
  let leftOut = 0;
  for (const [index, line] of lines.entries()) {
    if (line.length > engine.maxChars) leftOut = Math.max(leftOut, line.length);
    else if (engine.test(line)) hits.push(index);
    if (clock.isDue() && !(await clock.rest())) break;
  }
  const isSearched = leftOut === 0 || lines.some(({ length }) => length > 0 && length <= engine.maxChars);
  return { lines, hits, leftOut, isSearched };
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
    if (clock.isDue() && !(await clock.rest())) break;
  }
  return hits;
}

/** For what the model writes as an expression: no pattern can send this engine into endless backtracking. */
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

/** The built-in engine is several times faster, and a literal gives it nothing to backtrack over. */
function literalEngine({ query, wholeWord, caseSensitive }: ExpressionInput): Engine {
  const literal = escapeRegex(query);
  const source = wholeWord && !HANGUL.test(query) ? `\\b${literal}\\b` : literal;
  const flags = caseSensitive ? '' : 'i';
  const single = new RegExp(source, flags);
  const every = new RegExp(source, `${flags}g`);
  // Upper case, because that is how the engine compares letters when it ignores their case.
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
