import { RE2JS } from 're2js';

/** Command shapes that are refused outright. A guard against accidents; the sandbox is the wall. */
export const DENIED_COMMAND_PATTERNS: readonly (readonly [pattern: RegExp, reason: string])[] = [
  [/(^|\s)sudo(\s|$)/, 'sudo is not allowed.'],
  [/(^|\s)su(\s|$)/, 'su is not allowed.'],
  [/(^|\s)doas(\s|$)/, 'doas is not allowed.'],
  [
    /(^|\s)rm\s+(-[a-zA-Z]*[rR][a-zA-Z]*\s+|--recursive\s+)?(\/|~|\$HOME)(\s|$)/,
    'Refusing rm against the filesystem root or home dir.',
  ],
  [
    /(curl|wget|fetch)\s[^|]*\|\s*(sh|bash|zsh|fish)/,
    'Piping a downloaded script into a shell is not allowed.',
  ],
  [/:\(\)\s*\{\s*:\s*\|\s*:&?\s*\}\s*;/, 'Fork bomb.'],
  [/(^|\s)dd\s+if=/, 'dd is not allowed.'],
  [/(^|\s)mkfs(\.\w+)?(\s|$)/, 'Filesystem formatting is not allowed.'],
  [/(^|\s)chmod\s+(-R\s+)?[0-7]*7[0-7]+/, 'Wide-open chmod is not allowed (use a narrower mode).'],
  [/(^|\s)git\s+push\s+(-f|--force)/, 'Force-push must be done manually, not via the agent.'],
];

let linearTimePatterns: readonly RE2JS[] | undefined;

/** Why the command may not run, if so. Runs without backtracking, which a long command could draw out. */
export function findDenial(command: string): string | undefined {
  linearTimePatterns ??= DENIED_COMMAND_PATTERNS.map(([pattern]) =>
    RE2JS.compile(RE2JS.translateRegExp(pattern)),
  );
  return DENIED_COMMAND_PATTERNS[linearTimePatterns.findIndex((pattern) => pattern.test(command))]?.[1];
}
