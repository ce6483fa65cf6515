/** A line, and the head of its section. */
type Line = readonly [section: string, text: string];

/** What git itself writes into a new repository, and where its branches come from. */
const HARMLESS_SETTINGS = [
  /^core\.(autocrlf|bare|eol|filemode|ignorecase|logallrefupdates|precomposeunicode|repositoryformatversion|symlinks)=\w+$/i,
  /^extensions\.(objectformat|refstorage)=\w+$/i,
  /^user\.(name|email)=/i,
  /^(core\.quotepath|pull\.(ff|rebase)|push\.(autosetupremote|default|followtags))=\w+$/i,
  /^remote\.url=(https?:\/\/|ssh:\/\/|[\w.-]+@[\w.-]+:)/i, // a repository on this computer has hooks of its own
  /^remote\.fetch=/i,
  /^submodule\.active=/i,
  /^submodule\.url=https:\/\//i,
  /^branch\.(remote=origin|merge=refs\/.*|vscode-merge-base=.*)$/i, // the last one is an editor's own note
];

/** Of git's own settings file, the lines that stood there before, and those that start no program. */
export function keepHarmlessSettings(config: string, before = ''): string {
  const linesBefore = linesOf(before);
  const known = new Set(linesBefore.map(String));
  const kept = linesOf(config).filter((line) => known.has(String(line)) || isHarmless(line));
  const knownLines = new Set(findLinesToFolders(linesBefore).map(String));
  const newLines = findLinesToFolders(kept).filter((line) => !knownLines.has(String(line)));
  const armedBranches = new Set(newLines.map(([section]) => section));
  const safe = kept.filter(([section]) => !armedBranches.has(section));
  return safe.map(([, text]) => text).join('');
}

/**
 * The lines that have a branch follow something without an address: git takes its name for a folder, and starts the
 * programs of the repository there.
 */
function findLinesToFolders(lines: readonly Line[]): Line[] {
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

/** Only in the form that git writes: whatever has another one goes. */
function isHarmless([section, text]: Line): boolean {
  const kind = /^\[(\w+)(?: "[^\\"]+")?\]$/.exec(section)?.[1];
  if (kind === undefined || text.trim() === section) return kind !== undefined;
  const [, name, value] = /^\s*([\w-]+) = ([^\\"\n]*)\n?$/.exec(text) ?? [];
  return HARMLESS_SETTINGS.some((setting) => setting.test(`${kind}.${name}=${value}`));
}
