export interface Emphasis {
  /** With its stars. */
  length: number;
  isStrong: boolean;
}

interface Run {
  start: number;
  length: number;
  canOpen: boolean;
  canClose: boolean;
}

/** Stars that nothing closes would otherwise have the whole text read again for each of them. */
const MAX_RUNS = 32;

const SPACE = /^\s?$/;
const MARK = /[\p{P}\p{S}]/u;
const HANGUL = /\p{Script=Hangul}/u;
const LATIN_OR_DIGIT = /[\p{Script=Latin}\p{Nd}]/u;
const DIGIT = /\p{Nd}/u;
/** Behind these a single star multiplies. */
const FACTOR_END = /[\p{L}\p{N}\p{Pe}]/u;
/** Behind these something begins, as in "(*required)" and "images/*.png". */
const BEGINNING = /[\p{Ps}\p{Pi}/]/u;
/** What stands on the two sides of stars that are spoken of, as in "(*)". */
const AROUND_SIGN = /^(?:[\p{Ps}\p{Pi}][\p{Pe}\p{Pf}]|""|'')$/u;

/**
 * What the stars at `start` emphasise. Korean puts particles right behind a word, so a quote or bracket beside
 * the stars does not keep them from ending next to Hangul, as it does next to other letters. Stars of a sum
 * stay text. In `text`, the stars inside code and links are hidden.
 */
export function findEmphasis(text: string, start: number): Emphasis | undefined {
  if (text[start - 1] === '*') return undefined; // the rest of stars that are text
  const runs = runsFrom(text, start);
  const opening = runs.next().value;
  if (!opening?.canOpen) return undefined;

  let open = opening.length;
  let passed = 0;
  for (const run of runs) {
    // A single star inside bold text does not end it, nor do two inside italics.
    if (opening.length + run.length === 3) {
      passed += run.length;
      continue;
    }
    if (!run.canClose) {
      if (run.canOpen) open += run.length;
      continue;
    }
    open -= run.length;
    if (open > 0) continue;
    const closing = Math.min(run.length, run.length + open + passed);
    return {
      length: run.start + closing - start,
      isStrong: Math.min(opening.length, closing) % 2 === 0,
    };
  }
  return undefined;
}

function* runsFrom(text: string, start: number): Generator<Run, undefined> {
  const stars = /\*+/g;
  stars.lastIndex = start;
  for (let count = 0; count < MAX_RUNS; count += 1) {
    const match = stars.exec(text);
    if (!match) return;
    const { index } = match;
    const { length } = match[0];
    yield {
      start: index,
      length,
      ...sidesOf(length, characterBefore(text, index), characterAt(text, index + length)),
    };
  }
}

function sidesOf(length: number, before: string, after: string): Pick<Run, 'canOpen' | 'canClose'> {
  const operand = length > 1 ? LATIN_OR_DIGIT : DIGIT;
  const isSum = operand.test(before) && operand.test(after);
  if (isSum || AROUND_SIGN.test(before + after)) return { canOpen: false, canClose: false };
  const isFree = (side: string) => SPACE.test(side) || MARK.test(side) || HANGUL.test(side);
  return {
    canOpen:
      !SPACE.test(after) &&
      (!MARK.test(after) || isFree(before)) &&
      !(length === 1 && FACTOR_END.test(before)),
    canClose:
      !SPACE.test(before) &&
      (!MARK.test(before) || isFree(after)) &&
      !(length === 1 && BEGINNING.test(before)),
  };
}

const characterBefore = (text: string, index: number) =>
  [...text.slice(Math.max(0, index - 2), index)].at(-1) ?? '';

const characterAt = (text: string, index: number) => String.fromCodePoint(text.codePointAt(index) ?? 32);
