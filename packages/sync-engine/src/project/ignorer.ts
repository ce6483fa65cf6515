import { constants } from 'node:fs';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { RE2JS } from 're2js';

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
  forFolders: RE2JS;
  forTopLevelFiles: RE2JS;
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

/**
 * An empty list matches nothing. The patterns come with the project, so they run on an engine that none can send into
 * endless backtracking.
 */
function matchAny(patterns: readonly IgnorePattern[]): RE2JS {
  const source = patterns.map(({ regexSource }) => regexSource).join('|') || '\\b\\B';
  return RE2JS.compile(source, RE2JS.DOTALL);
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
  const special: Record<string, string> = { '**': '.*', '*': '[^/]*', '?': '[^/]' };
  return glob.replace(/\*\*|[*?]|[\\^$.|+()[\]{}]/g, (part) => special[part] ?? `\\${part}`);
}
