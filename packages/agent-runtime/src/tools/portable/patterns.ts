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
  const expression = RE2JS.compile(globSource(pattern), RE2JS.DOTALL);
  return (path) => expression.testExact(path.startsWith('./') ? path.slice(2) : path);
}

/** Throws when a search of so long a text would hold up the app; its time grows with both. */
export function assertAffordable(expression: RE2JS, textLength: number): void {
  if (expression.programSize() * textLength > MAX_STEPS_AT_ONCE) {
    throw new Error(`the expression is too costly for a text of ${textLength} characters; make it simpler`);
  }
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
