import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { join } from 'node:path';

export const DEFAULT_PATTERNS: readonly string[] = [
  'node_modules/',
  'dist/',
  'build/',
  'out/',
  '.next/',
  '.turbo/',
  '.cache/',
  '.git/',
  '.DS_Store',
  'Thumbs.db',
  '.env',
  '.env.*',
  '*.pem',
  '*.key',
  '*.cert',
  'id_rsa*',
  'id_ed25519*',
  '.idea/',
  '.vscode/',
  '*.log',
  'npm-debug.log*',
  'yarn-debug.log*',
  'yarn-error.log*',
  '__pycache__/',
  '*.pyc',
  '.venv/',
  'venv/',
  '.pytest_cache/',
  'coverage/',
  '.nyc_output/',
];

interface IgnorePattern {
  isNegation: boolean;
  /** Written with a slash at its end: a top-level file of that name is not meant. */
  isFolderOnly: boolean;
  regexSource: string;
}

/** Neighbours in the list that say the same, matched at once. */
interface PatternGroup {
  isNegation: boolean;
  forFolders: RegExp;
  forTopLevelFiles: RegExp;
}

/** Says which paths of a folder take no part in sync, versions and publishing. Never changes once made. */
export class ZoltIgnorer {
  /** A path below an ignored folder may take part all the same. */
  readonly hasNegation: boolean;
  /** The last pattern that matches decides, so the last group comes first. */
  readonly #groups: PatternGroup[];

  constructor(extraPatterns: readonly string[] = []) {
    const patterns = [...DEFAULT_PATTERNS, ...extraPatterns].flatMap((line) => parsePattern(line) ?? []);
    this.hasNegation = patterns.some(({ isNegation }) => isNegation);
    this.#groups = groupPatterns(patterns).reverse();
  }

  /** With the lines of the folder's ".zoltignore", else of its ".gitignore". */
  static async fromWorkspace(folder: string): Promise<ZoltIgnorer> {
    return new ZoltIgnorer(await readIgnoreLines(folder));
  }

  /** `relPath` is judged by itself: whoever walks a tree leaves out what lies below an ignored folder. */
  isIgnored(relPath: string, isFolder = false): boolean {
    const path = relPath.replaceAll('\\', '/').replace(/^\.\//, '');
    if (path === '' || path === '.') return false;
    const isTopLevelFile = !isFolder && !path.includes('/');
    for (const { isNegation, forFolders, forTopLevelFiles } of this.#groups) {
      if ((isTopLevelFile ? forTopLevelFiles : forFolders).test(path)) return !isNegation;
    }
    return false;
  }
}

/** Of the folder's ".zoltignore", else of its ".gitignore"; none without either. */
export async function readIgnoreLines(folder: string): Promise<string[]> {
  for (const name of ['.zoltignore', '.gitignore']) {
    try {
      return (await readText(join(folder, name))).split(/\r?\n/);
    } catch {
      // The next file may exist; without any, the built-in patterns stand alone.
    }
  }
  return [];
}

/** Fails for what is no file. A command may have put a pipe there, and an app that waits for one can't even end. */
async function readText(path: string): Promise<string> {
  const file = await open(path, constants.O_RDONLY | constants.O_NONBLOCK);
  try {
    if (!(await file.stat()).isFile()) throw new Error(`${path} is no file.`);
    return await file.readFile('utf8');
  } finally {
    await file.close();
  }
}

function groupPatterns(patterns: readonly IgnorePattern[]): PatternGroup[] {
  const groups: IgnorePattern[][] = [];
  for (const pattern of patterns) {
    const group = groups.at(-1);
    if (group?.[0]?.isNegation === pattern.isNegation) group.push(pattern);
    else groups.push([pattern]);
  }
  return groups.map((group) => ({
    isNegation: group[0]?.isNegation === true,
    forFolders: matchAny(group),
    forTopLevelFiles: matchAny(group.filter(({ isFolderOnly }) => !isFolderOnly)),
  }));
}

/** An empty list matches nothing. */
function matchAny(patterns: readonly IgnorePattern[]): RegExp {
  return new RegExp(patterns.map(({ regexSource }) => regexSource).join('|') || '(?!)', 's');
}

function parsePattern(line: string): IgnorePattern | undefined {
  let glob = line.trim();
  if (glob === '' || glob.startsWith('#')) return undefined;
  const isNegation = glob.startsWith('!');
  if (isNegation) glob = glob.slice(1);
  const isAnchored = glob.startsWith('/');
  if (isAnchored) glob = glob.slice(1);
  const isFolderOnly = glob.endsWith('/');
  if (isFolderOnly) glob = glob.slice(0, -1);
  const start = isAnchored ? '^' : '(?:^|/)';
  return { isNegation, isFolderOnly, regexSource: `${start}${globToRegexSource(glob)}(?:$|/)` };
}

/** Two stars cross slashes, one star and a question mark do not; every other character means itself. */
function globToRegexSource(glob: string): string {
  const parts = glob.split('**');
  const sources = parts.map((part, index) =>
    joinByStars(part.split('*').map(textToRegexSource), '[^/]', index === parts.length - 1),
  );
  return joinByStars(sources, '.');
}

const textToRegexSource = (text: string) => text.replace(/[\\^$.|+()[\]{}]/g, '\\$&').replaceAll('?', '[^/]');

/**
 * Only the last star may pass over a place where the text behind it fits. The others would gain nothing by that, and
 * a long name could be matched in so many ways that the app would never have tried them all.
 */
function joinByStars([first = '', ...others]: readonly string[], any: string, hasLast = true): string {
  const sources = others.map((text, index) => {
    const isLast = hasLast && index === others.length - 1;
    return isLast ? `${any}*${text}` : `(?:(?!${text})${any})*${text}`;
  });
  return first + sources.join('');
}
