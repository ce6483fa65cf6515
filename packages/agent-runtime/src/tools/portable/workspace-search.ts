import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { getRunnerPlatform } from '@zolt/runner-core/platform/index';
import { decodeText, projectFiles } from '../../project/project-files';
import { errorResult, textResult } from '../results';
import { compileGlob, tooCostlyError } from './patterns';
import { createSearchClock } from './search-clock';
import { compileSearch, type ExpressionInput, type SearchExpression } from './search-expression';
import { extensionsForTypeAlias, isLikelyTextFile, isTableFile } from './text-files';
import { posixExtname } from './workspace-policy';
import { walkWorkspace } from './workspace-walk';

interface SearchInput extends ExpressionInput {
  maxResults?: number;
  globs?: string[];
  output_mode?: 'content' | 'files_with_matches' | 'count';
  lines_before?: number;
  lines_after?: number;
  lines_context?: number;
  type?: string;
  head_limit?: number;
}

interface Findings {
  /** Matching lines with their context, or file paths if the output mode shows no lines. */
  rows: string[];
  files: number;
  matches: number;
  truncated: boolean;
  /** Paths of files that are too large to search. */
  tooLarge: string[];
}

export const MAX_SEARCH_FILES = 2000;
export const MAX_SEARCH_MATCHES = 200;
export const MAX_SEARCH_FILE_BYTES = 1024 * 1024;
export const MAX_CONTEXT_LINES = 10;
const MAX_ROW_CHARS = 200;
/** The same limit as for reading a file. */
const MAX_ANSWER_CHARS = 60_000;
const MAX_LARGE_FILES_NAMED = 5;
const BATCH_SIZE = 32;

export async function executeWorkspaceSearch(input: unknown, root: string): Promise<ToolContentItem[]> {
  const request = input as SearchInput;
  if (!request.query) return errorResult('query is required');
  let search: SearchExpression;
  try {
    search = compileSearch(request);
  } catch (error) {
    return errorResult(`Invalid regex: ${errorMessageOf(error)}`);
  }
  try {
    return textResult(describeFindings(await searchFiles(root, request, search), request));
  } catch (error) {
    return errorResult(`The search failed: ${errorMessageOf(error)}`);
  }
}

async function searchFiles(root: string, request: SearchInput, search: SearchExpression): Promise<Findings> {
  const { maxResults = 0, output_mode: mode = 'content' } = request;
  const cap = maxResults > 0 ? Math.min(maxResults, MAX_SEARCH_MATCHES) : MAX_SEARCH_MATCHES;
  const isSelected = fileFilter(request);
  const clock = createSearchClock();
  const findings: Findings = { rows: [], files: 0, matches: 0, truncated: false, tooLarge: [] };
  const files = projectFiles(root);
  const { fs, path: paths } = getRunnerPlatform();

  /** Returns undefined if the file is too large or cannot be read, so that the search can continue. */
  const readSmallFile = async (path: string) => {
    const absolute = paths.join(root, path);
    try {
      return decodeText(await files.read(absolute, MAX_SEARCH_FILE_BYTES));
    } catch {
      const size = await fs.stat(absolute).then(
        (status) => status.size,
        () => 0,
      );
      if (size > MAX_SEARCH_FILE_BYTES) findings.tooLarge.push(path);
      return undefined;
    }
  };

  let scanned = 0;
  const mayRead = () => {
    const withinBudget = scanned < MAX_SEARCH_FILES;
    findings.truncated ||= !withinBudget;
    return withinBudget;
  };
  async function* entries() {
    const tables: string[] = [];
    const scan = (path: string) => {
      scanned++;
      return { path, text: readSmallFile(path) };
    };
    for await (const { path, kind } of walkWorkspace(root, { mayRead })) {
      const isScanned = kind === 'file' && isSelected(path);
      if (isScanned && isTableFile(path)) tables.push(path);
      else yield isScanned ? scan(path) : { path, text: undefined };
    }
    for (const path of tables) {
      if (!mayRead()) return;
      yield scan(path);
    }
  }

  let isAnySearched = false;
  let longestSkipped = 0;
  for await (const { path, ...entry } of inBatches(entries(), BATCH_SIZE)) {
    if (clock.isPauseDue()) await clock.pause();
    if (clock.isOver()) break;
    if (findings.matches >= cap) {
      findings.truncated = true;
      break;
    }
    const text = await entry.text;
    if (text === undefined) continue;
    const { lines, hits, skippedLength, isSearched } = await search(text, clock);
    isAnySearched ||= isSearched;
    longestSkipped = Math.max(longestSkipped, skippedLength);
    if (hits.length === 0) continue;
    findings.files++;
    if (mode === 'content') {
      const counted = hits.slice(0, cap - findings.matches);
      findings.truncated ||= counted.length < hits.length;
      findings.matches += counted.length;
      findings.rows.push(...contentRows(path, lines, counted, request));
    } else {
      findings.matches += hits.length;
      findings.rows.push(mode === 'count' ? `${path}:${hits.length}` : path);
    }
  }
  if (longestSkipped > 0 && !isAnySearched) throw tooCostlyError(longestSkipped);
  findings.truncated ||= clock.isOver() || longestSkipped > 0;
  return findings;
}

function fileFilter({ globs = [], type = '' }: SearchInput): (path: string) => boolean {
  const given = givenGlobs(globs);
  const accepts = given.filter((glob) => !glob.startsWith('!')).map(compileGlob);
  const refuses = given.filter((glob) => glob.startsWith('!')).map((glob) => compileGlob(glob.slice(1)));
  const extensions = extensionsForTypeAlias(type);
  return (path) =>
    (isLikelyTextFile(path) || isTableFile(path)) &&
    (!extensions || extensions.includes(posixExtname(path).toLowerCase())) &&
    (accepts.length === 0 || accepts.some((accept) => accept(path))) &&
    !refuses.some((refuse) => refuse(path));
}

/** Collects `size` items before it yields them, so that their files are read in parallel. */
async function* inBatches<T>(source: AsyncIterable<T>, size: number): AsyncGenerator<T> {
  const batch: T[] = [];
  for await (const item of source) {
    batch.push(item);
    if (batch.length === size) yield* batch.splice(0);
  }
  yield* batch;
}

function contentRows(path: string, lines: string[], hits: number[], request: SearchInput): string[] {
  const { lines_context: around = 0, lines_before = around, lines_after = around } = request;
  const before = Math.min(lines_before, MAX_CONTEXT_LINES);
  const after = Math.min(lines_after, MAX_CONTEXT_LINES);
  const rows = new Map<number, string>();
  for (const hit of hits) {
    const last = Math.min(hit + after, lines.length - 1);
    for (let index = Math.max(hit - before, 0); index <= last; index++) {
      if (rows.has(index)) continue;
      const text = lines[index]?.slice(0, MAX_ROW_CHARS);
      rows.set(index, `${path}${index === hit ? ':' : '-'}${index + 1}: ${text}`);
    }
  }
  return [...rows].sort(([a], [b]) => a - b).map(([, row]) => row);
}

function describeFindings(findings: Findings, request: SearchInput): string {
  const { rows, files, matches, truncated, tooLarge } = findings;
  const { query, output_mode: mode = 'content', head_limit: limit = 0 } = request;
  const fitting = rows.slice(0, countFittingRows(rows));
  const shown = limit > 0 ? fitting.slice(0, limit) : fitting;
  const found =
    mode === 'content'
      ? `${matches} ${matches === 1 ? 'match' : 'matches'} across ${countFiles(files)}`
      : countFiles(shown.length);
  const isCut =
    truncated || fitting.length < rows.length || (mode === 'content' && shown.length < rows.length);
  const note = isCut ? '\n[...truncated; raise specificity to see more]' : '';
  return `${found} for /${query}/${describeScope(request)}\n${shown.join('\n')}${note}${nameLarge(tooLarge)}`;
}

function countFittingRows(rows: string[]): number {
  let length = 0;
  for (const [index, row] of rows.entries()) {
    length += row.length + 1;
    if (length > MAX_ANSWER_CHARS) return index;
  }
  return rows.length;
}

function nameLarge(paths: string[]): string {
  if (paths.length === 0) return '';
  const more =
    paths.length > MAX_LARGE_FILES_NAMED ? ` and ${paths.length - MAX_LARGE_FILES_NAMED} more` : '';
  const names = paths.slice(0, MAX_LARGE_FILES_NAMED).join(', ');
  return `\n[not searched, larger than 1 MiB: ${names}${more}]`;
}

function countFiles(count: number): string {
  return `${count} ${count === 1 ? 'file' : 'files'}`;
}

function describeScope({ globs = [], type }: SearchInput): string {
  const given = givenGlobs(globs);
  const parts = [given.length > 0 && `globs ${given.join(',')}`, type && `type ${type}`].filter(Boolean);
  return parts.length > 0 ? ` (${parts.join(' ')})` : '';
}

function givenGlobs(globs: string[]): string[] {
  return globs.filter((glob) => glob !== '');
}
