/** A line of a git config file, with the header of its section, such as `[core]`. */
type Line = readonly [section: string, text: string];

/** Settings that start no programs: git's defaults, common preferences and the URLs of remotes. */
const HARMLESS_SETTINGS = [
  /^core\.(autocrlf|bare|eol|filemode|ignorecase|logallrefupdates|precomposeunicode|repositoryformatversion|symlinks)=\w+$/i,
  /^extensions\.(objectformat|refstorage)=\w+$/i,
  /^user\.(name|email)=/i,
  /^(core\.quotepath|pull\.(ff|rebase)|push\.(autosetupremote|default|followtags))=\w+$/i,
  /^remote\.url=(https?:\/\/|ssh:\/\/|[\w.-]+@[\w.-]+:)/i, // no local folders, whose repositories may contain hooks
  /^remote\.fetch=/i,
  /^submodule\.active=/i,
  /^submodule\.url=https:\/\//i,
  /^branch\.(remote=origin|merge=refs\/.*|vscode-merge-base=.*)$/i, // the editor uses `vscode-merge-base`, not git
];

/**
 * Removes the lines of a git config that are not known to be harmless, unless they were already in `before`. Also
 * removes branches whose remote has no URL, unless it had none before.
 */
export function keepHarmlessSettings(config: string, before = ''): string {
  const linesBefore = linesOf(before);
  const known = new Set(linesBefore.map(String));
  const kept = linesOf(config).filter((line) => known.has(String(line)) || isHarmless(line));
  const knownLines = new Set(findRemoteLinesWithoutUrl(linesBefore).map(String));
  const newLines = findRemoteLinesWithoutUrl(kept).filter((line) => !knownLines.has(String(line)));
  const unsafeBranches = new Set(newLines.map(([section]) => section));
  const safe = kept.filter(([section]) => !unsafeBranches.has(section));
  return safe.map(([, text]) => text).join('');
}

/**
 * Returns lines that make a branch follow a remote without a URL. Git would use the remote's name as a folder path, and
 * could run programs from the repository there.
 */
function findRemoteLinesWithoutUrl(lines: readonly Line[]): Line[] {
  const addressed = new Set(
    lines.filter(([, text]) => /^\s*url\s*=/i.test(text)).map(([section]) => section),
  );
  return lines.filter(([section, text]) => {
    const remote = /^\s*remote\s*=(.*)/i.exec(text)?.[1]?.trim();
    return /^\[branch\b/i.test(section) && remote && !addressed.has(`[remote "${remote}"]`);
  });
}

function linesOf(config: string): Line[] {
  let section = '';
  return config.split(/(?<=\n)/).map((text) => {
    if (text.trimStart().startsWith('[')) section = text.trim();
    return [section, text];
  });
}

/**
 * Accepts only lines in the exact format that git writes: quotes or escapes could hide a dangerous setting from this
 * check.
 */
function isHarmless([section, text]: Line): boolean {
  const kind = /^\[(\w+)(?: "[^\\"]+")?\]$/.exec(section)?.[1];
  if (kind === undefined || text.trim() === section) return kind !== undefined;
  const [, name, value] = /^\s*([\w-]+) = ([^\\"\n]*)\n?$/.exec(text) ?? [];
  return HARMLESS_SETTINGS.some((setting) => setting.test(`${kind}.${name}=${value}`));
}
