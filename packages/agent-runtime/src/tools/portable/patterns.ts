import { RE2JS } from 're2js';

const GLOB_TOKENS = /\*\*\/|\*\*|\*|\?|\{([^}]*)\}|\[(?:\\.|[^\]\\])*\]?|\\?./gsu;

/** About a second's work. */
const MAX_STEPS_AT_ONCE = 100_000_000;

/** Whether the whole path matches the glob pattern. */
export function minimatchLite(path: string, pattern: string): boolean {
  return compileGlob(pattern)(path);
}

/**
 * The model writes the pattern, so it runs on an engine that no pattern can send into endless backtracking.
 * Throws when the pattern makes no valid expression.
 */
export function compileGlob(pattern: string): (path: string) => boolean {
  const expression = RE2JS.compile(globSource(pattern.normalize()), RE2JS.DOTALL);
  // A Mac writes Korean names in another form than a model does.
  return (path) => expression.testExact((path.startsWith('./') ? path.slice(2) : path).normalize());
}

/** The longest text that can be searched without holding up the app; the time grows with text and expression. */
export function affordableLength(expression: RE2JS): number {
  return MAX_STEPS_AT_ONCE / expression.programSize();
}

export function tooCostly(textLength: number): Error {
  return new Error(`the expression is too costly for a text of ${textLength} characters; make it simpler`);
}

export function assertAffordable(expression: RE2JS, textLength: number): void {
  if (textLength > affordableLength(expression)) throw tooCostly(textLength);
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
    // Character classes and escapes mean the same in both syntaxes.
    return /^[[\\]/.test(token) ? token : escapeRegex(token);
  });
}
