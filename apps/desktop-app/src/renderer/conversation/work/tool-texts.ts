import { escapeHtml } from '@zolt/agent-protocol/escape-html';
import type { DesktopToolName } from '@zolt/agent-protocol/tools/tool-rules';
import { shortenText } from '@zolt/agent-protocol/whole-characters';
import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import type { Translate } from '../../page';

type ToolInput = Readonly<Record<string, unknown>>;

const OWN_TOOL_LABELS: Readonly<Record<DesktopToolName, CatalogueKey>> = {
  workspace_write: 'tool.workspaceWrite',
  workspace_edit: 'tool.workspaceEdit',
  workspace_apply_patch: 'tool.workspaceApplyPatch',
  workspace_read_file: 'tool.readFile',
  workspace_list_files: 'tool.listFiles',
  workspace_glob: 'tool.glob',
  workspace_search: 'tool.search',
  terminal_run: 'tool.terminalRun',
  terminal_output: 'tool.terminalOutput',
  terminal_kill: 'tool.terminalKill',
  web_fetch: 'tool.webFetch',
  platform_connect: 'tool.platformConnect',
  platform_deploy: 'tool.platformDeploy',
  platform_status: 'tool.platformStatus',
  generate_image: 'tool.generateImage',
  generate_avatar_video: 'tool.generateAvatarVideo',
  ask_choice: 'tool.askChoice',
  fill_blanks: 'tool.fillBlanks',
  skill_load: 'tool.skillLoad',
  agent: 'tool.agent',
  git_diff: 'tool.gitDiff',
  todo_write: 'tool.todoWrite',
  preview_open: 'tool.previewOpen',
  browser_open: 'tool.browserOpen',
  preview_click: 'tool.previewClick',
  preview_type: 'tool.previewType',
  preview_screenshot: 'tool.previewScreenshot',
  preview_console: 'tool.previewConsole',
};

/** Tools of other apps that use the same agent. Conversations from those apps may contain such calls. */
const OTHER_TOOL_LABELS = {
  read_file: 'tool.readFile',
  ppt: 'tool.ppt',
  image: 'tool.generateImage',
} satisfies Record<string, CatalogueKey>;

const TOOL_LABELS: ReadonlyMap<string, CatalogueKey> = new Map(
  Object.entries({ ...OWN_TOOL_LABELS, ...OTHER_TOOL_LABELS }),
);

const APPROVAL_TITLES: ReadonlyMap<string, CatalogueKey> = new Map(
  Object.entries<CatalogueKey>({
    workspace_write: 'approvalTool.workspaceWrite',
    workspace_edit: 'approvalTool.workspaceEdit',
    workspace_apply_patch: 'approvalTool.workspaceApplyPatch',
    terminal_run: 'approvalTool.terminalRun',
    platform_connect: 'approvalTool.platformConnect',
    platform_deploy: 'approvalTool.platformDeploy',
  }),
);

const PATCH_OPERATIONS: ReadonlyMap<unknown, CatalogueKey> = new Map(
  Object.entries<CatalogueKey>({
    create: 'patchOp.create',
    replace: 'patchOp.replace',
    delete: 'patchOp.delete',
    patch_hunks: 'patchOp.patchHunks',
  }),
);

/** The input field that a tool's row shows, and how many characters fit. Rows of most other tools show a file name. */
const MAIN_ARGUMENTS: ReadonlyMap<string, { field: string; max: number }> = new Map([
  ['terminal_run', { field: 'command', max: 64 }],
  ['workspace_search', { field: 'query', max: 40 }],
  ['workspace_glob', { field: 'pattern', max: 48 }],
  ['web_fetch', { field: 'url', max: 56 }],
  ['browser_open', { field: 'url', max: 56 }],
  ['preview_click', { field: 'selector', max: 40 }],
  ['preview_type', { field: 'selector', max: 40 }],
]);

const MAX_SUMMARY_CHARS = 56;
const MAX_EDIT_LINES = 30;
const MAX_WRITTEN_LINES = 60;

export function friendlyToolName(t: Translate, name: string): string {
  const key = TOOL_LABELS.get(name);
  return key ? t(key) : name.replaceAll('_', ' ');
}

/** Returns what the tool works on, short enough for its row. */
export function toolArg(t: Translate, name: string, input: unknown): string {
  if (!isObject(input)) return '';
  const main = MAIN_ARGUMENTS.get(name);
  const argument = main && input[main.field];
  if (main && typeof argument === 'string') {
    const short = shortenText(argument, main.max);
    return name === 'workspace_search' ? `"${short}"` : short;
  }
  if (name === 'workspace_apply_patch' && Array.isArray(input.operations)) {
    return t('tool.locationsCount', { n: input.operations.length });
  }
  if (typeof input.file_path === 'string') return lastPathSegment(input.file_path);
  if (typeof input.path === 'string') return lastPathSegment(input.path);
  return typeof input.summary === 'string' ? shortenText(input.summary, MAX_SUMMARY_CHARS) : '';
}

/** Returns how many lines a call adds and removes, such as "+2 -1". */
export function toolChangeBadge(name: string, input: unknown): string {
  if (!isObject(input)) return '';
  const { content, old_string: before, new_string: after } = input;
  if (name === 'workspace_write' && typeof content === 'string') return `+${splitLines(content).length}`;
  if (name === 'workspace_edit' && typeof before === 'string' && typeof after === 'string') {
    return `+${changedLines(after).length} -${changedLines(before).length}`;
  }
  return '';
}

/** Returns the call's change as HTML for a `<pre>` element. Empty if there is no change to show. */
export function toolDiffHtml(t: Translate, name: string, input: unknown): string {
  if (!isObject(input)) return '';
  const { content, old_string: before, new_string: after } = input;
  if (name === 'workspace_edit' && typeof before === 'string' && typeof after === 'string') {
    return [
      ...diffLines('remove', changedLines(before).slice(0, MAX_EDIT_LINES)),
      ...diffLines('add', changedLines(after).slice(0, MAX_EDIT_LINES)),
    ].join('\n');
  }
  if (name === 'workspace_write' && typeof content === 'string') {
    return diffLines('add', splitLines(content).slice(0, MAX_WRITTEN_LINES)).join('\n');
  }
  return name === 'workspace_apply_patch' ? escapeHtml(summarizePatchOperations(t, input)) : '';
}

/** Returns one line for each file that a patch touches. */
export function summarizePatchOperations(t: Translate, input: unknown): string {
  if (!isObject(input) || !Array.isArray(input.operations)) return '';
  return input.operations
    .map((given: unknown) => {
      const operation = isObject(given) ? given : {};
      const key = PATCH_OPERATIONS.get(operation.type);
      const label = key ? t(key) : String(operation.type ?? '?');
      const places = Array.isArray(operation.hunks)
        ? ` (${t('tool.locationsCount', { n: operation.hunks.length })})`
        : '';
      return `${label}${places}  ${operation.path ?? '?'}`;
    })
    .join('\n');
}

/** Returns the title of a tool's approval card. */
export function describeTool(t: Translate, name: string): string {
  const key = APPROVAL_TITLES.get(name);
  if (key) return t(key);
  const label = TOOL_LABELS.get(name);
  return t('approvalTool.runGeneric', { name: label ? t(label) : name });
}

/** Returns the line about the call on its approval card, such as "Target: a.html". */
export function describeInput(t: Translate, name: string, input: unknown): string {
  if (!isObject(input)) return '';
  switch (name) {
    case 'workspace_write':
    case 'workspace_edit':
      return t('approvalInput.target', { path: String(input.file_path ?? '?') });
    case 'terminal_run':
      return t('approvalInput.command', { command: String(input.command ?? '?') });
    case 'platform_connect':
      return t(
        input.allowRotate === true ? 'approvalInput.platformConnectRotate' : 'approvalInput.platformConnect',
      );
    default:
      return typeof input.summary === 'string' ? input.summary : '';
  }
}

const isObject = (value: unknown): value is ToolInput => typeof value === 'object' && value !== null;

const lastPathSegment = (path: string) => path.split(/[/\\]/).findLast((segment) => segment !== '') ?? '';

const splitLines = (text: string) => text.split(/\r?\n/);

/** Without this check, an empty side of an edit would count as one line. */
const changedLines = (text: string) => (text === '' ? [] : splitLines(text));

function diffLines(kind: 'add' | 'remove', lines: string[]): string[] {
  const sign = kind === 'add' ? '+' : '-';
  return lines.map((line) => `<span class="diff-${kind}">${sign} ${escapeHtml(line)}</span>`);
}
