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
  /^branch\.(remote=origin|merge=refs\/.*)$/i,
];

/** Of git's own settings file, the lines that stood there before, and those that start no program. */
export function keepHarmlessSettings(config: string, before = ''): string {
  const known = new Set(linesOf(before).map(String));
  const kept = linesOf(config).filter((line) => known.has(String(line)) || isHarmless(line));
  return kept.map(([, text]) => text).join('');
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
  const [, name, value] = /^\s*(\w+) = ([^\\"\n]*)\n?$/.exec(text) ?? [];
  return HARMLESS_SETTINGS.some((setting) => setting.test(`${kind}.${name}=${value}`));
}
