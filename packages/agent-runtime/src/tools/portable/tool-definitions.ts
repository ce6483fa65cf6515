import { builtInToolDefinitions, type ToolDefinition } from '@zolt/agent-protocol/tools';
import { terminalKillToolDefinition, terminalOutputToolDefinition } from '../terminal-tools';

/** The built-in tools that the desktop can run. */
export const DESKTOP_BUILTIN_TOOLS: readonly string[] = [
  'workspace_list_files',
  'workspace_read_file',
  'workspace_search',
  'workspace_glob',
  'workspace_write',
  'workspace_edit',
  'workspace_apply_patch',
  'git_diff',
  'terminal_run',
  'todo_write',
  'web_fetch',
  'agent',
];

/** The order in which the model is offered the desktop's own tools, whatever the order of the list below. */
const LOCAL_TOOL_ORDER = [
  'terminal_output',
  'terminal_kill',
  'skill_load',
  'platform_status',
  'platform_connect',
  'platform_deploy',
  'generate_image',
  'generate_avatar_video',
  'ask_choice',
  'fill_blanks',
  'preview_open',
  'browser_open',
  'preview_click',
  'preview_type',
  'preview_screenshot',
  'preview_console',
];

/** Each tool's own module holds its definition. */
const localDefinitions: readonly ToolDefinition[] = [
  terminalOutputToolDefinition,
  terminalKillToolDefinition,
];

/** The tools that only the desktop has. */
export const DESKTOP_LOCAL_TOOL_DEFINITIONS: readonly ToolDefinition[] = localDefinitions.toSorted(
  (a, b) => LOCAL_TOOL_ORDER.indexOf(a.name) - LOCAL_TOOL_ORDER.indexOf(b.name),
);

/** Everything that the desktop can serve, in the order in which a model is offered it. */
export function desktopToolUniverse(): ToolDefinition[] {
  const builtins = builtInToolDefinitions.filter(({ name }) => DESKTOP_BUILTIN_TOOLS.includes(name));
  return [...builtins, ...DESKTOP_LOCAL_TOOL_DEFINITIONS];
}

export const getDesktopAppTools = desktopToolUniverse;

export function builtin(name: string): ToolDefinition {
  const definition = builtInToolDefinitions.find((candidate) => candidate.name === name);
  if (!definition) throw new Error(`builtin tool definition missing: ${name}`);
  return definition;
}
