import type { ToolDefinition } from '../tools';

/** The tools that the desktop serves. A new one starts here; the compiler asks for all else but its code. */
export type DesktopToolName =
  | 'workspace_list_files'
  | 'workspace_search'
  | 'workspace_glob'
  | 'workspace_read_file'
  | 'workspace_edit'
  | 'workspace_write'
  | 'workspace_apply_patch'
  | 'git_diff'
  | 'terminal_run'
  | 'terminal_output'
  | 'terminal_kill'
  | 'todo_write'
  | 'web_fetch'
  | 'agent'
  | 'skill_load'
  | 'ask_choice'
  | 'fill_blanks'
  | 'platform_status'
  | 'platform_connect'
  | 'platform_deploy'
  | 'generate_image'
  | 'generate_avatar_video'
  | 'preview_open'
  | 'browser_open'
  | 'preview_click'
  | 'preview_type'
  | 'preview_screenshot'
  | 'preview_console';

/** Those of editors, which the desktop does not serve, come on top. Tools of other servers have any name. */
export type ToolName =
  DesktopToolName | 'diagnostics_read' | 'git_diff_staged' | 'symbol_resolve' | 'report_progress';

/** A tool of our own. */
export interface OwnTool extends ToolDefinition {
  readonly name: ToolName;
}

/** What the model need not know of a tool: its definition goes to the model as it is. */
interface ToolRules {
  /** It helps to prepare a plan, and changes nothing. */
  inPlans: boolean;
  /** Which helpers of the agent have it: all, only those that also change files, or none. */
  helpers: 'all' | 'general' | 'none';
  /**
   * A call of a tool that needs approval can be spared the card as any edit is, or as its command allows; when its
   * effects leave the computer or cost something, a person decides every time.
   */
  approval: 'as_edit' | 'as_command' | 'every_time' | 'not_needed';
}

const looksAround: ToolRules = { inPlans: true, helpers: 'all', approval: 'not_needed' };
const edits: ToolRules = { inPlans: false, helpers: 'general', approval: 'as_edit' };
const acts: ToolRules = { inPlans: false, helpers: 'general', approval: 'not_needed' };
const watches: ToolRules = { ...acts, inPlans: true };
const staysInChat: ToolRules = { inPlans: true, helpers: 'none', approval: 'not_needed' };
const reachesOut: ToolRules = { inPlans: false, helpers: 'none', approval: 'every_time' };

const TOOL_RULES: Readonly<Record<ToolName, ToolRules>> = {
  workspace_list_files: looksAround,
  workspace_search: looksAround,
  workspace_glob: looksAround,
  workspace_read_file: looksAround,
  git_diff: looksAround,
  workspace_edit: edits,
  workspace_write: edits,
  workspace_apply_patch: edits,
  terminal_run: { ...acts, approval: 'as_command' },
  terminal_output: acts,
  terminal_kill: acts,
  todo_write: acts,
  web_fetch: acts,
  agent: { ...acts, helpers: 'none' },
  skill_load: staysInChat,
  ask_choice: staysInChat,
  fill_blanks: staysInChat,
  platform_status: staysInChat,
  platform_connect: reachesOut,
  platform_deploy: reachesOut,
  generate_image: reachesOut,
  generate_avatar_video: reachesOut,
  preview_open: acts,
  browser_open: acts,
  preview_click: acts,
  preview_type: acts,
  preview_screenshot: watches,
  preview_console: watches,
  diagnostics_read: watches,
  git_diff_staged: watches,
  symbol_resolve: watches,
  report_progress: watches,
};

/** The names of the tools whose rules are so. */
export function toolsThat(are: (rules: ToolRules) => boolean): ReadonlySet<string> {
  const matching = Object.entries(TOOL_RULES).filter(([, rules]) => are(rules));
  return new Set(matching.map(([name]) => name));
}

/** The tools that change files of the project. */
export const EDIT_TOOLS = toolsThat(({ approval }) => approval === 'as_edit');
