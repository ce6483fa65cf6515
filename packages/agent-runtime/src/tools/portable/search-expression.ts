import { RE2JS } from 're2js';
import { assertAffordable, escapeRegex } from './patterns';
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
}

export type SearchExpression = (text: string, clock: SearchClock) => Promise<SearchHits>;

interface Engine {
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
    if (!engine.mayMatch(searched)) return { lines: [], hits: [] };
    const lines = text.split(/\r?\n/);
    const hits = input.multiline
      ? await linesOfMatches(engine, searched, clock)
      : await matchingLines(engine, lines, clock);
    return { lines, hits };
  };
}

async function matchingLines(engine: Engine, lines: string[], clock: SearchClock): Promise<number[]> {
  const hits: number[] = [];
  for (const [index, line] of lines.entries()) {
    if (engine.test(line)) hits.push(index);
    if (clock.isDue() && !(await clock.rest())) break;
  }
  return hits;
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
  const source = RE2JS.translateRegExp(query);
  const flags = (caseSensitive ? 0 : RE2JS.CASE_INSENSITIVE) | (multiline ? RE2JS.MULTILINE : 0);
  const expression = RE2JS.compile(wholeWord ? `\\b(?:${source})\\b` : source, flags);
  const test = (text: string) => {
    assertAffordable(expression, text.length);
    return expression.test(text);
  };
  return {
    mayMatch: (text) => !multiline || test(text),
    test,
    *startsIn(text) {
      const matcher = expression.matcher(text);
      while (matcher.find()) yield matcher.start();
    },
  };
}

/** The built-in engine is several times faster, and a literal gives it nothing to backtrack over. */
function literalEngine({ query, wholeWord, caseSensitive }: ExpressionInput): Engine {
  const literal = escapeRegex(query);
  const source = wholeWord ? `\\b${literal}\\b` : literal;
  const flags = caseSensitive ? '' : 'i';
  const single = new RegExp(source, flags);
  const every = new RegExp(source, `${flags}g`);
  // Upper case, because that is how the engine compares letters when it ignores their case.
  const fold = (text: string) => (caseSensitive ? text : text.toUpperCase());
  const folded = fold(query);
  return {
    mayMatch: (text) => fold(text).includes(folded),
    test: (line) => single.test(line),
    *startsIn(text) {
      for (const { index } of text.matchAll(every)) yield index;
    },
  };
}
