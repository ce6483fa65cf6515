const SECRET_KEYS = new Set([
  'SSH_AUTH_SOCK',
  'AWS_ACCESS_KEY_ID',
  'AWS_SESSION_TOKEN',
  'GH_TOKEN',
  'GITHUB_TOKEN',
  'NPM_TOKEN',
]);
const SECRET_KEY_PATTERNS = [
  /API[_-]?KEY/i,
  /ACCESS[_-]?KEY/i,
  /PRIVATE[_-]?KEY/i,
  /(^|_)KEYS?$/i,
  /SECRET/i,
  /TOKEN/i,
  /PASSWORD/i,
  /PASSWD/i,
  /CREDENTIAL/i,
];
const NEVER_STRIP = new Set(['PATH', 'HOME', 'SHELL', 'TMPDIR', 'LANG', 'LC_ALL', 'TERM', 'USER', 'PWD']);

/** Returns the environment variables that commands inherit: all except those that look like a secret. */
export function scrubEnv(source: Readonly<Record<string, string | undefined>>): Record<string, string> {
  const kept: Record<string, string> = {};
  for (const [name, value] of Object.entries(source)) {
    if (value !== undefined && !isSecretEnvKey(name)) kept[name] = value;
  }
  return kept;
}

export function isSecretEnvKey(name: string): boolean {
  if (NEVER_STRIP.has(name)) return false;
  return SECRET_KEYS.has(name) || SECRET_KEY_PATTERNS.some((pattern) => pattern.test(name));
}

/** Environment variable with the app's process ID. On Linux, processes that have it are killed when the app ends. */
export const APP_MARK = 'ZOLT_RUNS_FOR';
