import { RE2JS } from 're2js';

const GLOB_TOKENS = /\*\*\/|\*\*|\*|\?|\{([^}]*)\}|\[(?:\\.|[^\]\\])*\]?|\\?./gsu;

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
