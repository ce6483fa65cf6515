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
  /** Whether the pattern ends with a slash. Such a pattern does not apply to top-level files. */
  isFolderOnly: boolean;
  regexSource: string;
}

/** Consecutive patterns that either all ignore paths or all include them again, compiled together. */
interface PatternGroup {
  isNegation: boolean;
  forFolders: RE2JS;
  forTopLevelFiles: RE2JS;
}

/** Tells which paths are left out of sync, versions and publishing. Immutable. */
export class ZoltIgnorer {
  /** Whether a pattern starts with `!`, so that a path below an ignored folder may be included again. */
  readonly hasNegation: boolean;
  /** The last pattern that matches decides, so the last group comes first. */
  readonly #groups: PatternGroup[];

  constructor(extraPatterns: readonly string[] = []) {
    const patterns = [...DEFAULT_PATTERNS, ...extraPatterns].flatMap((line) => parsePattern(line) ?? []);
    this.hasNegation = patterns.some(({ isNegation }) => isNegation);
    this.#groups = groupPatterns(patterns).reverse();
  }

  /**
   * Creates an ignorer with the built-in patterns and those of the folder's ".zoltignore" or, without one, its
   * ".gitignore".
   */
  static async fromWorkspace(folder: string): Promise<ZoltIgnorer> {
    return new ZoltIgnorer(await readIgnoreLines(folder));
  }

  /**
   * Also true below an ignored folder, unless a later `!` pattern matches the path. To leave out such a path, too, a
   * caller that walks a tree must skip ignored folders itself.
   */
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

/** Returns the lines of the folder's ".zoltignore" or, without one, of its ".gitignore". Empty without either. */
export async function readIgnoreLines(folder: string): Promise<string[]> {
  for (const name of ['.zoltignore', '.gitignore']) {
    try {
      return (await readText(join(folder, name))).split(/\r?\n/);
    } catch {
      // Try the next file. Without any, only the built-in patterns apply.
    }
  }
  return [];
}

/**
 * Throws if the path is not a regular file. A command may have put a pipe there, and waiting for its data would keep
 * the app from quitting.
 */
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
 * Compiles the patterns into one expression; an empty list matches nothing. RE2 never backtracks, so a pattern that
 * comes with a project cannot hang the app.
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

/** `**` also matches slashes, `*` and `?` do not. All other characters are literal. */
function globToRegexSource(glob: string): string {
  const special: Record<string, string> = { '**': '.*', '*': '[^/]*', '?': '[^/]' };
  return glob.replace(/\*\*|[*?]|[\\^$.|+()[\]{}]/g, (part) => special[part] ?? `\\${part}`);
}
