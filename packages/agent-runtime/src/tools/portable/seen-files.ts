import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { getRunnerPlatform } from '@zolt/runner-core/platform/index';
import type { PatchHunk } from '@zolt/runner-core/tools/hunk-applier';
import { MAX_EDITED_BYTES, type PatchOperation } from '@zolt/runner-core/tools/workspace-patch';
import { decodeText, projectFiles } from '../../project/project-files';
import { resolveStoredPath } from './workspace-policy';
import type { ReadFileInput } from './workspace-read-tools';
import type { EditInput } from './workspace-write-tools';

type Tool = () => Promise<ToolContentItem[]>;

/**
 * Remembers what the agent has read of each file. The student edits the files too. Without this check, a patch by line
 * numbers could change the wrong lines, and replacing a whole file could delete the student's changes.
 */
export interface SeenFiles {
  /** Runs a read tool and remembers the lines that it shows. */
  read(lines: ReadFileInput, tool: Tool): Promise<ToolContentItem[]>;
  /** Runs an edit tool. The agent need not have read the file, because the tool searches for the text to replace. */
  edit(change: EditInput, tool: Tool): Promise<ToolContentItem[]>;
  /** Returns an error if the agent has not read the current content that the changes replace. Names all such files. */
  refuse(changes: readonly PatchOperation[]): Promise<string | undefined>;
  /** Runs a write tool and updates what counts as read. */
  write(changes: readonly PatchOperation[], tool: Tool): Promise<ToolContentItem[]>;
}

interface FileState {
  /** Path relative to the project. */
  file: string;
  /**
   * Missing if the file cannot be read. A hash is more reliable than the modification time, which sync may change
   * without changing the content.
   */
  hash?: string;
  lineCount?: number;
}

type LineRange = readonly [from: number, to: number];

interface NumberedLines {
  hash: string | undefined;
  /** Empty if the agent itself has moved the lines since it read them. */
  ranges: readonly LineRange[];
}

const ALL_LINES = [1, Number.POSITIVE_INFINITY] as const;

export function createSeenFiles(root: string): SeenFiles {
  /** For each file, the hash of the last content that the agent has read or written in full. */
  const knownHashes = new Map<string, string | undefined>();
  /** For each file, the line ranges that the agent has read. They are valid only while the file has the same hash. */
  const linesRead = new Map<string, NumberedLines>();

  async function readState(path: string): Promise<FileState> {
    const found = await resolveStoredPath(root, path);
    if (!found.ok) return { file: path };
    const { absolute, relative: file } = found.path;
    const bytes = await projectFiles(root)
      .read(absolute, MAX_EDITED_BYTES)
      .catch(() => undefined);
    if (!bytes) return { file };
    const hash = await getRunnerPlatform().sha256Hex(bytes);
    return { file, hash, lineCount: countLines(decodeText(bytes).replace(/\n$/, '')) };
  }

  /**
   * Called after the agent has changed parts of a file. If the agent had read the whole file before, the new content
   * also counts as read. If lines have moved, the agent must read them again before a patch, because their numbers have
   * changed.
   */
  async function noteOwnChange({ file, hash: before }: FileState, movesLines: boolean): Promise<void> {
    const { hash } = await readState(file);
    if (hash === before) return;
    if (knownHashes.get(file) === before) knownHashes.set(file, hash);
    const numbered = linesRead.get(file);
    if (numbered && numbered.hash === before) {
      linesRead.set(file, { hash, ranges: movesLines ? [] : numbered.ranges });
    }
  }

  /** Returns the line ranges that the agent has read, or none if the file has changed since. */
  function linesOf({ file, hash }: FileState): readonly LineRange[] {
    const numbered = linesRead.get(file);
    return numbered && numbered.hash === hash ? numbered.ranges : [];
  }

  function hasRead(state: FileState, hunks: readonly PatchHunk[]): boolean {
    return hunks.every(({ oldStartLine: start, oldLineCount }) =>
      linesOf(state).some(([from, to]) => from <= start && start + oldLineCount - 1 <= to),
    );
  }

  return {
    async read({ path, startLine = ALL_LINES[0], endLine = ALL_LINES[1] }, tool) {
      const state = await readState(path); // read first, because the file may change while the tool runs
      const { file, hash, lineCount = 0 } = state;
      const result = await tool();
      if (result.some(({ type }) => type === 'error')) return result;
      const end = Math.min(endLine, lastLineOf(result, startLine));
      const ranges = mergeRanges([...linesOf(state), [startLine, end]]);
      linesRead.set(file, { hash, ranges });
      if (ranges.some(([from, to]) => from === 1 && to >= lineCount)) knownHashes.set(file, hash);
      return result;
    },
    async edit({ file_path, old_string, new_string }, tool) {
      const before = await readState(file_path);
      const result = await tool();
      await noteOwnChange(before, countLines(old_string) !== countLines(new_string));
      return result;
    },
    async refuse(changes) {
      const refusals = new Set<string>(); // several changes may be for the same file
      for (const { type, path, hunks = [] } of changes) {
        const state = await readState(path);
        const { file, hash } = state;
        // The agent may delete a file without reading it, because the approval card names the file.
        const isUnreadDelete = type === 'delete' && !knownHashes.has(file);
        if (hash === undefined || isUnreadDelete) continue;
        const isByLines = type === 'patch_hunks';
        if (isByLines ? hasRead(state, hunks) : hash === knownHashes.get(file)) continue;
        const numbered = linesRead.get(file);
        const isMovedByAgent = isByLines && numbered?.hash === hash && numbered.ranges.length === 0;
        const cause = isMovedByAgent
          ? ': your own change has moved its lines'
          : ', or you have not seen all of it since Zolt was started';
        const [, end = 0] = linesOf(state).find(([from]) => from === 1) ?? [];
        const part = isByLines
          ? 'those lines' // a patch needs only the lines that it changes
          : `it from line ${end + 1} on`; // the agent may have read only the first part of a long file
        refusals.add(
          `'${file}' is not as you last read it${cause}. Nothing was written. Read ${part} with workspace_read_file and try again, or change parts of it with workspace_edit.`,
        );
      }
      return refusals.size > 0 ? [...refusals].join('\n') : undefined;
    },
    async write(changes, tool) {
      const states = await Promise.all(changes.map(({ path }) => readState(path)));
      const result = await tool();
      for (const [index, { type, hunks = [] }] of changes.entries()) {
        const before = states[index] as FileState;
        if (type === 'patch_hunks') {
          await noteOwnChange(
            before,
            hunks.some(({ oldLineCount, newLines }) => newLines.length !== oldLineCount),
          );
        } else {
          const { file, hash } = await readState(before.file);
          knownHashes.set(file, hash);
          linesRead.set(file, { hash, ranges: [ALL_LINES] });
        }
      }
      return result;
    },
  };
}

/**
 * Returns the last line that the tool result shows in full, or infinity if the result is not cut. A line that is too
 * long for any result counts as read.
 */
function lastLineOf([item]: readonly ToolContentItem[], startLine: number): number {
  const [heading, ...shown] = item?.type === 'text' ? item.text.split('\n') : [];
  if (!heading?.endsWith(' [truncated]')) return ALL_LINES[1];
  const wholeLines = shown.length - 2; // all but the cut line and the note after it
  return startLine + Math.max(wholeLines, 1) - 1;
}

function mergeRanges(parts: readonly LineRange[]): LineRange[] {
  const joined: [from: number, to: number][] = [];
  for (const [from, to] of parts.toSorted(([a], [b]) => a - b)) {
    const last = joined.at(-1);
    if (last && from <= last[1] + 1) last[1] = Math.max(last[1], to);
    else joined.push([from, to]);
  }
  return joined;
}

const countLines = (text: string) => text.split('\n').length;
