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

interface NumberedLines {
  hash: string | undefined;
  ranges: readonly (readonly [from: number, to: number])[];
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
    return { file, hash, lineCount: countLines(decodeText(bytes)) };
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

  function canName(file: string, hash: string, hunks: readonly PatchHunk[]): boolean {
    const numbered = lines.get(file);
    if (numbered?.hash !== hash) return false;
    return hunks.every(({ oldStartLine: start, oldLineCount }) =>
      numbered.ranges.some(([from, to]) => from <= start && start + oldLineCount - 1 <= to),
    );
  }

  return {
    async read({ path, startLine = ALL_LINES[0], endLine = ALL_LINES[1] }, tool) {
      const { file, hash, lineCount = 0 } = await lookAt(path); // before, for it may change while it is read
      const numbered = lines.get(file);
      const others = numbered && numbered.hash === hash ? numbered.ranges : [];
      lines.set(file, { hash, ranges: [...others, [startLine, endLine]] });
      // The last line is often empty. A file that is too large to be shown counts too: the agent could never write it.
      if (startLine === 1 && endLine >= lineCount - 1) texts.set(file, hash);
      return tool();
    },
    async edit({ file_path, old_string, new_string }, tool) {
      const before = await lookAt(file_path);
      const result = await tool();
      await follow(before, countLines(old_string) !== countLines(new_string));
      return result;
    },
    async refuse(changes) {
      for (const { type, path, hunks = [] } of changes) {
        const { file, hash } = await lookAt(path);
        const isUnreadDelete = type === 'delete' && !texts.has(file); // the card says what goes
        if (hash === undefined || isUnreadDelete) continue;
        const isByLines = type === 'patch_hunks';
        if (isByLines ? canName(file, hash, hunks) : hash === texts.get(file)) continue;
        const part = isByLines ? 'those lines' : 'all of it'; // its own patches move them, too
        return `'${file}' is not as you last read it, or you have not read it yet. Nothing was written. Read ${part} with workspace_read_file, then try again.`;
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

const countLines = (text: string) => text.split('\n').length;
