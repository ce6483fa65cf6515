import { posixBasename, posixExtname } from './workspace-policy';

/** A search includes files with these extensions, and the names in `TEXT_BASENAMES`. */
const TEXT_FILE_EXTS: ReadonlySet<string> = new Set(
  (
    '.ts .tsx .js .jsx .mjs .cjs .json .md .txt .yml .yaml .toml .html .css .scss .less .py .rb .go .rs ' +
    '.java .kt .swift .c .h .cpp .hpp .cs .sh .bash .zsh .fish .sql .graphql .proto .xml .svg'
  ).split(' '),
);

const TEXT_BASENAMES: ReadonlySet<string> = new Set([
  '.gitignore',
  '.gitattributes',
  '.npmrc',
  '.nvmrc',
  '.node-version',
  '.editorconfig',
  '.prettierrc',
  '.eslintrc',
  '.dockerignore',
  'Dockerfile',
  'Makefile',
]);

const TYPE_ALIASES: ReadonlyMap<string, readonly string[]> = new Map([
  ['ts', ['.ts', '.tsx']],
  ['tsx', ['.tsx']],
  ['js', ['.js', '.jsx', '.mjs', '.cjs']],
  ['jsx', ['.jsx']],
  ['py', ['.py']],
  ['python', ['.py']],
  ['rust', ['.rs']],
  ['rs', ['.rs']],
  ['go', ['.go']],
  ['java', ['.java']],
  ['kotlin', ['.kt']],
  ['swift', ['.swift']],
  ['c', ['.c', '.h']],
  ['cpp', ['.cpp', '.hpp', '.h']],
  ['cs', ['.cs']],
  ['rb', ['.rb']],
  ['ruby', ['.rb']],
  ['md', ['.md']],
  ['json', ['.json']],
  ['yaml', ['.yml', '.yaml']],
  ['yml', ['.yml', '.yaml']],
  ['html', ['.html']],
  ['css', ['.css', '.scss', '.less']],
  ['sh', ['.sh', '.bash', '.zsh', '.fish']],
  ['sql', ['.sql']],
]);

/** Decides by the name alone, so that a search need not open every file. */
export function isLikelyTextFile(path: string): boolean {
  return TEXT_FILE_EXTS.has(posixExtname(path).toLowerCase()) || TEXT_BASENAMES.has(posixBasename(path));
}

/** Tables may be long, so they are searched last. */
export function isTableFile(path: string): boolean {
  return /\.[ct]sv$/i.test(path);
}

/** Returns undefined for an unknown type. */
export function extensionsForTypeAlias(type: string): readonly string[] | undefined {
  return TYPE_ALIASES.get(type.toLowerCase());
}
