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
 * How an agent has last seen the files of the project. The student works on them, too: what is written for lines that
 * have moved would land on others, and a whole new text would take the student's with it.
 */
export interface SeenFiles {
  /** Runs a tool that shows a file to the agent, or some of its lines. */
  read(lines: ReadFileInput, tool: Tool): Promise<ToolContentItem[]>;
  /** Runs a tool that finds by itself where to change the file. */
  edit(change: EditInput, tool: Tool): Promise<ToolContentItem[]>;
  /** Why the agent may not change the files so: they are not as it knows them. */
  refuse(changes: readonly PatchOperation[]): Promise<string | undefined>;
  /** Runs a tool that makes these changes. */
  write(changes: readonly PatchOperation[], tool: Tool): Promise<ToolContentItem[]>;
}

interface Look {
  /** Relative to the project. */
  file: string;
  /** None where no file is. Times will not do: what is restored or synced gets a new one. */
  hash?: string;
  lineCount?: number;
}

type Lines = readonly [from: number, to: number];

interface NumberedLines {
  hash: string | undefined;
  ranges: readonly Lines[];
}

const ALL_LINES = [1, Number.POSITIVE_INFINITY] as const;

export function createSeenFiles(root: string): SeenFiles {
  /** The hashes of the texts that the agent knows. */
  const texts = new Map<string, string | undefined>();
  /** The lines that it can name by their numbers, which count in the text with that hash alone. */
  const lines = new Map<string, NumberedLines>();

  async function lookAt(path: string): Promise<Look> {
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

  /** The agent knows a file that it has changed as well as before, but for lines that have moved. */
  async function follow({ file, hash: before }: Look, movesLines: boolean): Promise<void> {
    const { hash } = await lookAt(file);
    if (hash === before) return;
    if (texts.get(file) === before) texts.set(file, hash);
    const numbered = lines.get(file);
    if (movesLines) lines.delete(file);
    else if (numbered && numbered.hash === before) lines.set(file, { ...numbered, hash });
  }

  /** What the agent has read of the file as it is now. */
  function linesOf({ file, hash }: Look): readonly Lines[] {
    const numbered = lines.get(file);
    return numbered && numbered.hash === hash ? numbered.ranges : [];
  }

  function canName(look: Look, hunks: readonly PatchHunk[]): boolean {
    return hunks.every(({ oldStartLine: start, oldLineCount }) =>
      linesOf(look).some(([from, to]) => from <= start && start + oldLineCount - 1 <= to),
    );
  }

  return {
    async read({ path, startLine = ALL_LINES[0], endLine = ALL_LINES[1] }, tool) {
      const look = await lookAt(path); // before, for it may change while it is read
      const { file, hash, lineCount = 0 } = look;
      const result = await tool();
      if (result.some(({ type }) => type === 'error')) return result;
      const end = Math.min(endLine, lastLineOf(result, startLine));
      const ranges = joinParts([...linesOf(look), [startLine, end]]);
      lines.set(file, { hash, ranges });
      if (ranges.some(([from, to]) => from === 1 && to >= lineCount)) texts.set(file, hash);
      return result;
    },
    async edit({ file_path, old_string, new_string }, tool) {
      const before = await lookAt(file_path);
      const result = await tool();
      await follow(before, countLines(old_string) !== countLines(new_string));
      return result;
    },
    async refuse(changes) {
      for (const { type, path, hunks = [] } of changes) {
        const look = await lookAt(path);
        const { file, hash } = look;
        const isUnreadDelete = type === 'delete' && !texts.has(file); // the card says what goes
        if (hash === undefined || isUnreadDelete) continue;
        const isByLines = type === 'patch_hunks';
        if (isByLines ? canName(look, hunks) : hash === texts.get(file)) continue;
        const [, end = 0] = linesOf(look).find(([from]) => from === 1) ?? [];
        const part = isByLines
          ? 'those lines' // its own patches move them, too
          : `it from line ${end + 1} on`; // where the end was cut, it may think that it has read all
        return `'${file}' is not as you last read it, or you have not seen all of it. Nothing was written. Read ${part} with workspace_read_file and try again, or change parts of it with workspace_edit.`;
      }
      return undefined;
    },
    async write(changes, tool) {
      const looks = await Promise.all(changes.map(({ path }) => lookAt(path)));
      const result = await tool();
      for (const [index, { type, hunks = [] }] of changes.entries()) {
        const before = looks[index] as Look;
        if (type === 'patch_hunks') {
          await follow(
            before,
            hunks.some(({ oldLineCount, newLines }) => newLines.length !== oldLineCount),
          );
        } else {
          const { file, hash } = await lookAt(before.file);
          texts.set(file, hash);
          lines.set(file, { hash, ranges: [ALL_LINES] });
        }
      }
      return result;
    },
  };
}

/** Of what is too long to be shown, the end is missing. A line that is too long by itself counts as read. */
function lastLineOf([item]: readonly ToolContentItem[], startLine: number): number {
  const [heading, ...shown] = item?.type === 'text' ? item.text.split('\n') : [];
  if (!heading?.endsWith(' [truncated]')) return ALL_LINES[1];
  const wholeLines = shown.length - 2; // the line that is cut follows, and a note
  return startLine + Math.max(wholeLines, 1) - 1;
}

/** What was read in several parts counts as one where they meet. */
function joinParts(parts: readonly Lines[]): Lines[] {
  const joined: [from: number, to: number][] = [];
  for (const [from, to] of parts.toSorted(([a], [b]) => a - b)) {
    const last = joined.at(-1);
    if (last && from <= last[1] + 1) last[1] = Math.max(last[1], to);
    else joined.push([from, to]);
  }
  return joined;
}

const countLines = (text: string) => text.split('\n').length;
