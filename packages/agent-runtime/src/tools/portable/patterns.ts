import { RE2JS } from 're2js';

const GLOB_TOKENS = /\*\*\/|\*\*|\*|\?|\{([^}]*)\}|\[(?:\\.|[^\]\\])*\]?|\\?./gsu;

/** RE2 makes about this many steps per second. */
const MAX_STEPS_AT_ONCE = 100_000_000;

/** Whether the whole path matches the glob pattern. */
export function minimatchLite(path: string, pattern: string): boolean {
  return compileGlob(pattern)(path);
}

/** Throws if the pattern is invalid. Uses RE2, because some patterns would make the built-in `RegExp` hang. */
export function compileGlob(pattern: string): (path: string) => boolean {
  const expression = RE2JS.compile(globSource(pattern.normalize()), RE2JS.DOTALL);
  // macOS may store Korean file names decomposed (NFD), while models write them composed (NFC).
  return (path) => expression.testExact((path.startsWith('./') ? path.slice(2) : path).normalize());
}

/** Returns how many characters the expression can search without blocking the app. */
export function affordableLength(expression: RE2JS): number {
  return MAX_STEPS_AT_ONCE / expression.programSize();
}

export function tooCostlyError(textLength: number): Error {
  return new Error(`the expression is too costly for a text of ${textLength} characters; make it simpler`);
}

export function assertAffordable(expression: RE2JS, textLength: number): void {
  if (textLength > affordableLength(expression)) throw tooCostlyError(textLength);
}

export function escapeRegex(text: string): string {
  return text.replace(/[.*+?^${}()|[\]\\]/g, '\\$&');
}

function globSource(pattern: string): string {
  return pattern.replace(GLOB_TOKENS, (token, alternatives?: string) => {
    if (alternatives !== undefined) {
      return `(?:${alternatives
        .split(',')
        .map((part) => globSource(part.trim()))
        .join('|')})`;
    }
    if (token === '**/') return '(?:.*/)?';
    if (token === '**') return '.*';
    if (token === '*') return '[^/]*';
    if (token === '?') return '[^/]';
    // Character classes and escapes work the same in globs and regular expressions.
    return /^[[\\]/.test(token) ? token : escapeRegex(token);
  });
}
