import { RE2JS } from 're2js';

/** Commands that are always refused. This only prevents accidents: the real protection is the sandbox. */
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

/**
 * PowerShell's escape character. It stands before a quote inside quotes, and before a line break that does not end the
 * command.
 */
const ESCAPE = '`';
const DRIVE_OR_HOME = wholeDriveOrHome(String.raw`[^\\/\s"']+`);
const QUOTED_DRIVE_OR_HOME = wholeDriveOrHome(String.raw`[^\\/"]+`); // inside quotes, account names may contain spaces

/** Returns a pattern that matches a whole drive or home folder, or all of its contents, such as `C:\*`. */
function wholeDriveOrHome(accountName: string): string {
  const folders = [
    String.raw`[a-z]:([\\/]users([\\/]${accountName})?)?`,
    String.raw`~|\$home`,
    String.raw`(\$env:|%)(userprofile|homedrive|homepath|systemdrive)%?`,
  ];
  return String.raw`((${folders.join('|')})[\\/]?|[\\/])(\*(\.\*)?)?`;
}

/**
 * More patterns for Windows, where no sandbox limits commands. Commands in quotes count too: `cmd /c "diskpart"` runs
 * `diskpart`.
 */
export const DENIED_WINDOWS_PATTERNS: readonly (readonly [pattern: RegExp, reason: string])[] = [
  [/(^|[\s;&|("'])runas(\.exe)?([\s"']|$)/i, 'runas is not allowed.'],
  [/(^|[\s;&|("'\\])diskpart(\.exe)?([\s"']|$)/i, 'diskpart is not allowed.'],
  [
    /(^|[\s;&|("'\\])(format(\.com)?\s+[a-z]:|format-volume|clear-disk)([\s"']|$)/i,
    'Filesystem formatting is not allowed.',
  ],
  [
    new RegExp(
      String.raw`(^|[\s;&|("'])(rd|rmdir|del|erase|rm|ri|remove-item)\s(([^;&|\n]|${ESCAPE}\r?\n)*\s)?` +
        String.raw`(${ESCAPE}?["']${QUOTED_DRIVE_OR_HOME}["']|${DRIVE_OR_HOME}["']?([\s;&|)]|$))`,
      'i',
    ),
    'Refusing to delete a drive or the home folder.',
  ],
  [
    /(curl|wget|iwr|irm|invoke-webrequest|invoke-restmethod|downloadstring)[^|]*\|\s*(iex|invoke-expression)/i,
    'Piping a downloaded script into a shell is not allowed.',
  ],
  [
    /(^|[\s;&|("'])(iex|invoke-expression)\s[^;|]*(curl|wget|iwr|irm|invoke-webrequest|invoke-restmethod|downloadstring)/i,
    'Running a downloaded script is not allowed.',
  ],
];

/** Returns why the command is refused, or undefined if it may run. */
export function findDenial(command: string, platform: string = process.platform): string | undefined {
  const denials =
    platform === 'win32' ? [...denialsEverywhere(), ...denialsOnWindows()] : denialsEverywhere();
  return denials.find(({ pattern }) => pattern.test(command))?.reason;
}

const denialsEverywhere = compiledOnce(DENIED_COMMAND_PATTERNS);
const denialsOnWindows = compiledOnce(DENIED_WINDOWS_PATTERNS);

/** Compiles the patterns on first use. Uses RE2, because a long command could make the built-in `RegExp` hang. */
function compiledOnce(patterns: typeof DENIED_COMMAND_PATTERNS) {
  let compiled: { pattern: RE2JS; reason: string }[] | undefined;
  return () => {
    compiled ??= patterns.map(([{ source, ignoreCase }, reason]) => {
      const flags = ignoreCase ? RE2JS.CASE_INSENSITIVE : 0;
      return { pattern: RE2JS.compile(RE2JS.translateRegExp(source), flags), reason };
    });
    return compiled;
  };
}
