import type { ToolDefinition } from '../tools';

/**
 * The tools of the desktop app. Add a new one here first: compiler errors then show what else it needs, except its
 * implementation.
 */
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

/**
 * Includes the tools of editor extensions, which the desktop app lacks. Excludes tools of MCP servers, which may have
 * any name.
 */
export type ToolName =
  DesktopToolName | 'diagnostics_read' | 'git_diff_staged' | 'symbol_resolve' | 'report_progress';

/** A built-in tool, as opposed to one of an MCP server. */
export interface OwnTool extends ToolDefinition {
  readonly name: ToolName;
}

/** Rules that the model need not know. Kept apart from the tool's definition, which is sent to the model unchanged. */
interface ToolRules {
  /** Whether the agent may use the tool while it prepares a plan. Such a tool changes nothing. */
  inPlans: boolean;
  /** Which sub-agents may use the tool: all, only those that also change files, or none. */
  helpers: 'all' | 'general' | 'none';
  /**
   * When a call may run without an approval card. "as_edit" and "as_command": if the student's permissions or the
   * mission allow such edits or commands. "every_time": never, because the call costs something or affects more than
   * this computer.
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

/** Returns the names of the tools with matching rules. */
export function toolsThat(matches: (rules: ToolRules) => boolean): ReadonlySet<string> {
  const matching = Object.entries(TOOL_RULES).filter(([, rules]) => matches(rules));
  return new Set(matching.map(([name]) => name));
}

/** The tools that change files of the project. */
export const EDIT_TOOLS = toolsThat(({ approval }) => approval === 'as_edit');
