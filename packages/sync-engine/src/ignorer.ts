import { readFile } from 'node:fs/promises';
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
  regex: RegExp;
}

/** Says which paths of a folder take no part in sync, versions and publishing. Never changes once made. */
export class ZoltIgnorer {
  /** A path below an ignored folder may take part all the same. */
  readonly hasNegation: boolean;
  readonly #patterns: IgnorePattern[];

  constructor(extraPatterns: readonly string[] = []) {
    this.#patterns = [...DEFAULT_PATTERNS, ...extraPatterns].flatMap((line) => parsePattern(line) ?? []);
    this.hasNegation = this.#patterns.some(({ isNegation }) => isNegation);
  }

  /** With the lines of the folder's ".zoltignore", else of its ".gitignore". */
  static async fromWorkspace(folder: string): Promise<ZoltIgnorer> {
    return new ZoltIgnorer(await loadIgnoreFile(folder));
  }

  /** `relPath` is judged by itself: whoever walks a tree leaves out what lies below an ignored folder. */
  isIgnored(relPath: string, isFolder = false): boolean {
    const path = relPath.replaceAll('\\', '/').replace(/^\.\//, '');
    if (path === '' || path === '.') return false;
    const mayBeFolder = isFolder || path.includes('/');
    const last = this.#patterns.findLast(
      ({ isFolderOnly, regex }) => (mayBeFolder || !isFolderOnly) && regex.test(path),
    );
    return last !== undefined && !last.isNegation;
  }
}

async function loadIgnoreFile(folder: string): Promise<string[]> {
  for (const name of ['.zoltignore', '.gitignore']) {
    try {
      return (await readFile(join(folder, name), 'utf8')).split(/\r?\n/);
    } catch {
      // The next file may exist; without any, the built-in patterns stand alone.
    }
  }
  return [];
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
  return { isNegation, isFolderOnly, regex: new RegExp(`${start}${globToRegexSource(glob)}(?:$|/)`, 's') };
}

/** Two stars cross slashes, one star and a question mark do not; every other character means itself. */
function globToRegexSource(glob: string): string {
  const special: Record<string, string> = { '**': '.*', '*': '[^/]*', '?': '[^/]' };
  return glob.replace(/\*\*|[*?]|[\\^$.|+()[\]{}]/g, (part) => special[part] ?? `\\${part}`);
}
