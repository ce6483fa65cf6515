export interface Emphasis {
  /** Includes the stars. */
  length: number;
  isStrong: boolean;
}

interface Run {
  start: number;
  length: number;
  canOpen: boolean;
  canClose: boolean;
}

/** Without a limit, each unclosed star would scan the whole text again. */
const MAX_RUNS = 32;

const SPACE = /^\s?$/;
const MARK = /[\p{P}\p{S}]/u;
const HANGUL = /\p{Script=Hangul}/u;
const LATIN_OR_DIGIT = /[\p{Script=Latin}\p{Nd}]/u;
const DIGIT = /\p{Nd}/u;
/** After these characters, a single star can't open emphasis. It probably means multiplication, as in "a*b". */
const FACTOR_END = /[\p{L}\p{N}\p{Pe}]/u;
/** After these characters, a single star can't close emphasis, as in "(*required)" and "images/*.png". */
const BEGINNING = /[\p{Ps}\p{Pi}/]/u;
/** The two characters around stars that are mentioned as a sign, as in "(*)". */
const AROUND_MENTIONED_STAR = /^(?:[\p{Ps}\p{Pi}][\p{Pe}\p{Pf}]|""|'')$/u;

/** Finds the emphasis that begins with the stars at `start`. In `text`, the stars inside code and links are masked. */
export function findEmphasis(text: string, start: number): Emphasis | undefined {
  if (text[start - 1] === '*') return undefined; // the previous star stayed text, so this one does, too
  const runs = runsFrom(text, start);
  const opening = runs.next().value;
  if (!opening?.canOpen) return undefined;

  let open = opening.length;
  let passed = 0;
  for (const run of runs) {
    // A single star doesn't end bold text, and two stars don't end italics.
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
  const isCalculation = operand.test(before) && operand.test(after);
  if (isCalculation || AROUND_MENTIONED_STAR.test(before + after)) return { canOpen: false, canClose: false };
  // A letter can't directly follow emphasis that ends with a quote or bracket. Hangul can, because Korean attaches
  // particles to the word, as in **"책"**은.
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
