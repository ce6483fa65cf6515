import { filledText, flag, integer, objectOf, oneOf, text, texts } from './tools/schema-parts';
import type { JsonSchema } from './tools/schema-validator';
import { TODO_WRITE_DESCRIPTION } from './tools/todo-write-description';
import type { OwnTool } from './tools/tool-rules';

/** Describes a tool to the model, and says what a call may do. */
export interface ToolDefinition {
  readonly name: string;
  readonly description: string;
  /** Whether a call waits for the student's approval. */
  readonly approvalPolicy: 'auto' | 'approval_required';
  /** What a call may change: nothing, files of the workspace, or anything that a command can reach. */
  readonly sideEffect: 'none' | 'writes_workspace' | 'runs_command';
  /** Contains no `default`: the tool itself applies the defaults that its descriptions mention. */
  readonly inputSchema: JsonSchema;
}

const APPROVAL_TITLE = filledText('Short user-facing title for the approval card.');
const FILE_PATH = filledText('Workspace-relative file path.');

const hunkSchema = objectOf(
  {
    oldStartLine: integer('1-based line where the hunk applies in the original file.', 1),
    oldLineCount: integer('Number of original lines this hunk replaces. 0 for pure insertion.', 0),
    newLines: texts('Replacement lines. Empty array for pure deletion.'),
  },
  {
    contextBefore: texts('Optional context lines preceding the hunk; used by the fallback matcher.'),
    contextAfter: texts('Optional context lines following the hunk.'),
  },
);

const patchOperationSchema = objectOf(
  {
    type: { type: 'string', enum: ['create', 'replace', 'delete', 'patch_hunks'] },
    path: FILE_PATH,
  },
  {
    content: text('Full file contents. Required for create and replace, omitted for delete and patch_hunks.'),
    baseHash: text(
      'Optional djb2 hash of the file content the agent diffed against. The host marks hunks as conflicted on mismatch. patch_hunks only.',
    ),
    hunks: {
      type: 'array',
      description:
        'Hunk array for patch_hunks operations. Each hunk replaces oldLineCount lines starting at oldStartLine with newLines.',
      minItems: 1,
      items: hunkSchema,
    },
  },
);

const todoSchema = objectOf(
  {
    content: filledText('Imperative phrase describing the task (e.g. "Add login form").'),
    status: { type: 'string', enum: ['pending', 'in_progress', 'completed'] },
  },
  {
    activeForm: text(
      'Present-continuous form shown while in_progress (e.g. "Adding login form"). Optional but strongly recommended.',
    ),
  },
);

const definitions: OwnTool[] = [
  {
    name: 'workspace_list_files',
    description:
      'List files in the current workspace, respecting .gitignore and the secret denylist. Returns workspace-relative paths.',
    approvalPolicy: 'auto',
    sideEffect: 'none',
    inputSchema: objectOf(
      {},
      { maxResults: integer('Maximum number of paths to return. Defaults to 100 if omitted.', 1, 1000) },
    ),
  },
  {
    name: 'workspace_search',
    description: lines(
      'A powerful content-search tool built on ripgrep.',
      '',
      'Usage:',
      '- ALWAYS use this tool to search file contents. NEVER run `grep` or `rg` through `terminal_run`: this tool is optimised for the permissions and access of the workspace.',
      '- Set `regex` to true for full regular-expression syntax (e.g. "import .* from", "get\\w+Name").',
      '- Filter files with `globs` (e.g. ["src/**/*.tsx"]) or with `type` (e.g. "js", "py", "java").',
      '- `output_mode` chooses the results: "content" (the default) returns path:line:preview rows, "files_with_matches" only the paths, "count" the number of matches per file.',
      '- `lines_before`, `lines_after` and `lines_context` add context lines, in content mode only.',
      '- A pattern matches within single lines. For one that crosses lines (e.g. "interface Props \\{[\\s\\S]*?title"), set `multiline` to true.',
      '- Patterns use the syntax of ripgrep, not of POSIX grep: escape literal braces (`interface\\{\\}` finds `interface{}` in Go code).',
    ),
    approvalPolicy: 'auto',
    sideEffect: 'none',
    inputSchema: objectOf(
      { query: filledText('What to search for. Treated as a literal substring unless `regex` is true.') },
      {
        maxResults: integer('Maximum number of matches to return. Defaults to 100 if omitted.', 1, 500),
        caseSensitive: flag('Match the query case-sensitively. Defaults to false (case-insensitive).'),
        wholeWord: flag('Only match whole words (word-boundary regex). Useful for identifier searches.'),
        regex: flag('Treat `query` as a regular expression. Defaults to false (literal).'),
        globs: texts('Optional path globs (e.g. ["src/**/*.ts", "!**/*.test.ts"]).'),
        output_mode: oneOf(
          ['content', 'files_with_matches', 'count'],
          'What shape of results to return. "content" (default) returns path:line:preview rows. "files_with_matches" returns just paths. "count" returns per-file match counts.',
        ),
        lines_before: integer(
          'Number of lines to include BEFORE each match (content mode only). Maps to ripgrep -B.',
          0,
          20,
        ),
        lines_after: integer(
          'Number of lines to include AFTER each match (content mode only). Maps to ripgrep -A.',
          0,
          20,
        ),
        lines_context: integer(
          'Shorthand for lines_before + lines_after with the same value. Maps to ripgrep -C.',
          0,
          20,
        ),
        type: text(
          'Restrict the search to a ripgrep file type, e.g. "ts", "py", "rust". Maps to ripgrep --type.',
        ),
        multiline: flag(
          'Allow patterns to match across lines. Defaults to false. Maps to ripgrep --multiline --multiline-dotall.',
        ),
        head_limit: integer(
          'After collecting results, keep only the first N. Cheaper than scrolling through maxResults output when you want a quick sample.',
          1,
          500,
        ),
      },
    ),
  },
  {
    name: 'web_fetch',
    description: lines(
      'Fetches the contents of an HTTPS URL and returns the text of the page, together with your prompt for context. Read-only and auto-approved.',
      '',
      'Usage:',
      '- The URL must be a fully-formed HTTPS address. HTTP is refused, with a hint about the redirect.',
      '- `prompt` says what you are looking for on the page. It is not sent to the server; it is logged with the result, so that later reasoning sees why the page was fetched.',
      '- Results are cached for 15 minutes per URL. A call within that time returns the cached page without fetching it again.',
      '- A redirect to another host is reported as an error that carries the new URL. Fetch that URL with a second call if you trust the destination.',
      '- Page text is capped at about 30,000 characters. A longer page is cut and ends with the marker "[…truncated]".',
      '- For GitHub URLs, prefer the `gh` client through `terminal_run`, whose output is structured (e.g. `gh pr view`, `gh issue view`, `gh api`).',
    ),
    approvalPolicy: 'auto',
    sideEffect: 'none',
    inputSchema: objectOf({
      url: filledText('Fully-qualified HTTPS URL.'),
      prompt: filledText(
        "Short description of what you're trying to learn from the page. Logged in the result; not sent to the server.",
      ),
    }),
  },
  {
    name: 'agent',
    description: lines(
      'Launch a sub-agent for a focused task. It works in a context of its own, apart from this conversation. Use it when:',
      '',
      '1. The task fits one of the agent types below. Open-ended exploration of a codebase goes to `explore`.',
      '2. The answer means reading across many files. The sub-agent reads them, and only its conclusion comes back into your context.',
      '3. Independent work should run apart from the main turn, such as a research pass before you edit.',
      '',
      'Launch several sub-agents at once when a question spans separate areas. The `explore` sub-agents of one turn run at the same time, so three of them cost one wait; `general` sub-agents run one after another, because they can write. Do not split work that one sub-agent would handle: each costs a budget of its own.',
      '',
      "The sub-agent's final message comes back to you as the tool result. The user does not see it, so relay what matters, and only that.",
      '',
      'Agent types:',
      '- `explore`: a fast, read-only specialist for finding things in files. It has glob, search and read, symbol resolution, diagnostics and the git diffs, but no write tools and no terminal. Best for finding where something lives and how a subsystem works.',
      '- `general`: the full set of tools, with edit, write, patch and `terminal_run`. For sub-tasks that both research and change code.',
      '',
      'The sub-agent has no memory of this conversation, so its prompt must be self-contained.',
    ),
    approvalPolicy: 'auto',
    sideEffect: 'none',
    inputSchema: objectOf({
      description: filledText('Short (3-5 word) description of the task. Shown in the chat timeline.'),
      prompt: filledText(
        "Self-contained task description. The sub-agent doesn't see the parent conversation — include all the context it needs (paths, constraints, expected output).",
      ),
      subagent_type: oneOf(
        ['explore', 'general'],
        'Which sub-agent type to spawn. `explore` is read-only and fast; `general` has full tools.',
      ),
    }),
  },
  {
    name: 'workspace_glob',
    description: lines(
      'Fast matching of file names against a glob pattern.',
      '',
      'Usage:',
      '- NEVER run `find` or `ls` through `terminal_run` to search for files; use this tool.',
      '- Patterns may hold `**` and alternatives in braces (e.g. "**/*.css", "src/**/*.{ts,tsx}").',
      '- Results are sorted by modification time, most recent first.',
      '- To search by content, use `workspace_search`.',
    ),
    approvalPolicy: 'auto',
    sideEffect: 'none',
    inputSchema: objectOf(
      {
        pattern: filledText(
          'Glob pattern matched against workspace-relative file paths. Examples: "**/*.ts", "src/**/*.{js,tsx}", "docs/*.md".',
        ),
      },
      {
        path: text(
          'Optional workspace-relative directory to restrict the search to. Defaults to the workspace root.',
        ),
      },
    ),
  },
  {
    name: 'workspace_read_file',
    description: lines(
      'Read a file of the workspace.',
      '- A text file comes back as its contents, optionally limited to a 1-based inclusive range of lines.',
      '- An image file (png, jpg, jpeg, gif or webp) comes back as the image itself, so that you can look at it if you have vision: screenshots, design mock-ups, interface references.',
      '- Other denied paths (".env", secrets, archives and the like) and binary files are refused.',
    ),
    approvalPolicy: 'auto',
    sideEffect: 'none',
    inputSchema: objectOf(
      { path: FILE_PATH },
      {
        startLine: integer('1-based start line. Defaults to 1.', 1),
        endLine: integer('1-based inclusive end line. Defaults to end of file.', 1),
      },
    ),
  },
  {
    name: 'diagnostics_read',
    description:
      'Read VS Code diagnostics (errors, warnings, info) for the current workspace. Returns at most a bounded number of items.',
    approvalPolicy: 'auto',
    sideEffect: 'none',
    inputSchema: objectOf({}),
  },
  {
    name: 'git_diff',
    description: 'Return the current unstaged git diff for the workspace. Truncated past a configured size.',
    approvalPolicy: 'auto',
    sideEffect: 'none',
    inputSchema: objectOf({}),
  },
  {
    name: 'todo_write',
    description: TODO_WRITE_DESCRIPTION,
    approvalPolicy: 'auto',
    sideEffect: 'none',
    inputSchema: objectOf({ todos: { type: 'array', items: todoSchema } }),
  },
  {
    name: 'workspace_edit',
    description: lines(
      'Performs exact string replacements in files.',
      '',
      'Usage:',
      '- Read the file with `workspace_read_file` at least once in this conversation before you edit it; otherwise the edit errors.',
      '- Keep the exact indentation of the file, tabs or spaces. The read tool puts a prefix before each line: the line number, padded with spaces to four characters, and ": ". No part of that prefix may go into `old_string` or `new_string`.',
      '- ALWAYS prefer editing existing files. NEVER write new files unless they are explicitly required.',
      '- Use emojis only if the user asks for them.',
      '- The edit FAILS when `old_string` is not unique in the file. Give more of the surrounding context to make it unique, or use `replace_all`.',
      '- Use `replace_all` to replace or rename something across the whole file.',
    ),
    approvalPolicy: 'approval_required',
    sideEffect: 'writes_workspace',
    inputSchema: objectOf(
      {
        title: APPROVAL_TITLE,
        summary: text('One-paragraph explanation of what this edit changes and why.'),
        file_path: FILE_PATH,
        old_string: filledText(
          'Exact text to find in the file. Include enough surrounding context to make the match unique unless `replace_all` is true.',
        ),
        new_string: text('Replacement text. May be empty (pure deletion).'),
      },
      {
        replace_all: flag(
          'Replace every occurrence of `old_string` instead of requiring uniqueness. Defaults to false.',
        ),
      },
    ),
  },
  {
    name: 'workspace_write',
    description: lines(
      'Writes a file to the local filesystem.',
      '',
      'Usage:',
      '- An existing file at the path is overwritten.',
      '- If the file exists, read it first with `workspace_read_file`.',
      '- Prefer `workspace_edit` for changing an existing file: it sends only the difference. Use this tool for new files and complete rewrites.',
      '- NEVER create documentation files (*.md) or README files unless the user asks for them.',
      '- Use emojis only if the user asks for them.',
    ),
    approvalPolicy: 'approval_required',
    sideEffect: 'writes_workspace',
    inputSchema: objectOf({
      title: APPROVAL_TITLE,
      summary: text('One-paragraph explanation of what the file is for and why you are writing it.'),
      file_path: FILE_PATH,
      content: text('Full file contents. May be the empty string (creates an empty file).'),
    }),
  },
  {
    name: 'workspace_apply_patch',
    description: lines(
      "Propose edits of several files, edits of several spots in one file, or deletions, in one batch that needs the user's approval. For a change of a single file, prefer `workspace_edit` (surgical) or `workspace_write` (whole file).",
      '',
      'Each operation is one of:',
      '- patch_hunks: targeted edits of line ranges. The choice for any edit of several spots that `workspace_edit` cannot make.',
      '- replace: a full rewrite of a file, for one entry of a batch of several files.',
      '- create: a new file.',
      '- delete: removes a file.',
      '',
      'Before patch_hunks, read the target file. The line numbers of the hunks must match the file as you have just read it, and the hunks of one operation must not overlap; with oldLineCount 0, the new lines go before oldStartLine. Keep hunks small, so that the user can approve them one by one.',
    ),
    approvalPolicy: 'approval_required',
    sideEffect: 'writes_workspace',
    inputSchema: objectOf({
      title: APPROVAL_TITLE,
      summary: text('One-paragraph explanation of what the patch does and why.'),
      operations: { type: 'array', minItems: 1, items: patchOperationSchema },
    }),
  },
  {
    name: 'terminal_run',
    description:
      'Run a shell command in the workspace. Requires user approval. Captures stdout, stderr, exit code, and elapsed time.',
    approvalPolicy: 'approval_required',
    sideEffect: 'runs_command',
    inputSchema: objectOf(
      {
        title: APPROVAL_TITLE,
        summary: text('One-paragraph explanation of what the command does and why.'),
        purpose: oneOf(
          ['install_deps', 'run_tests', 'typecheck', 'build', 'lint', 'format', 'run_script', 'other'],
          'Coarse category used by the approval UI to render a clearer label.',
        ),
        command: filledText('Full command line as it would be typed in a shell.'),
      },
      {
        cwd: text('Workspace-relative working directory. Defaults to the workspace root.'),
        timeoutMs: integer('Execution timeout. Defaults to 120000ms.', 100, 600000),
        background: flag(
          'Set to true for long-running processes that never exit by themselves (dev servers, watchers, REPLs). The tool then answers as soon as the process looks healthy and leaves it running detached; the result includes `stillRunning: true` and `backgroundPid`. Never set it for one-shot commands such as a package install or a test run, which must run to completion.',
        ),
      },
    ),
  },
  {
    name: 'git_diff_staged',
    description:
      'Return the staged git diff for the workspace (git diff --cached). Truncated past a configured size.',
    approvalPolicy: 'auto',
    sideEffect: 'none',
    inputSchema: objectOf({}),
  },
  {
    name: 'symbol_resolve',
    description:
      "Resolve a workspace symbol by name (function, class, type). Returns the symbol's location and a snippet of its definition. Falls back to a workspace_search match when the LSP does not return a match.",
    approvalPolicy: 'auto',
    sideEffect: 'none',
    inputSchema: objectOf(
      { name: filledText('Symbol name to resolve (case-sensitive).') },
      {
        preferredPath: text(
          'Optional path hint to disambiguate same-named symbols. Workspace-relative substring match.',
        ),
      },
    ),
  },
  {
    name: 'report_progress',
    description:
      'Emit a structured status line for the chat timeline. Use sparingly to mark meaningful checkpoints (e.g. "reading source files", "ready to propose patch").',
    approvalPolicy: 'auto',
    sideEffect: 'none',
    inputSchema: objectOf({ message: filledText('One short sentence describing the current step.') }),
  },
];

/** All built-in tools, in the order in which hosts list them. Each host offers only the tools that it can run. */
export const builtInToolDefinitions: readonly ToolDefinition[] = Object.freeze(
  definitions.map((definition) => Object.freeze(definition)),
);

export const builtInToolNames: readonly string[] = Object.freeze(definitions.map(({ name }) => name));

function lines(...texts: string[]): string {
  return texts.join('\n');
}
