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

const SPACE = /^\s?$/;
const MARK = /[\p{P}\p{S}]/u;
const HANGUL = /\p{Script=Hangul}/u;
const LETTER_OR_DIGIT = /[\p{L}\p{N}]/u;
const LATIN_OR_DIGIT = /[\p{Script=Latin}\p{Nd}]/u;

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
    if (!run.canClose) {
      if (run.canOpen) open += run.length;
      continue;
    }
    const isAmbiguous = run.canOpen || opening.canClose;
    if (isAmbiguous && opening.length % 3 > 0 && (opening.length + run.length) % 3 === 0) {
      passed += run.length;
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
  for (let match = stars.exec(text); match; match = stars.exec(text)) {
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
  if (length > 1 && LATIN_OR_DIGIT.test(before) && LATIN_OR_DIGIT.test(after)) {
    return { canOpen: false, canClose: false };
  }
  const isFree = (side: string) => SPACE.test(side) || MARK.test(side) || HANGUL.test(side);
  return {
    canOpen:
      !SPACE.test(after) &&
      (!MARK.test(after) || isFree(before)) &&
      !(length === 1 && LETTER_OR_DIGIT.test(before)),
    canClose: !SPACE.test(before) && (!MARK.test(before) || isFree(after)),
  };
}

const characterBefore = (text: string, index: number) =>
  [...text.slice(Math.max(0, index - 2), index)].at(-1) ?? '';

const characterAt = (text: string, index: number) => String.fromCodePoint(text.codePointAt(index) ?? 32);
