import { builtInToolDefinitions, builtInToolNames, type ToolDefinition } from '@zolt/agent-protocol/tools';
import type { DesktopToolName, ToolName } from '@zolt/agent-protocol/tools/tool-rules';
import {
  generateAvatarVideoToolDefinition,
  generateImageToolDefinition,
  platformConnectToolDefinition,
  platformDeployToolDefinition,
  platformStatusToolDefinition,
} from './platform';
import {
  browserOpenToolDefinition,
  previewClickToolDefinition,
  previewConsoleToolDefinition,
  previewOpenToolDefinition,
  previewScreenshotToolDefinition,
  previewTypeToolDefinition,
} from './preview';
import { askChoiceToolDefinition, fillBlanksToolDefinition } from './questions';
import { skillLoadToolDefinition } from './skills';
import { terminalKillToolDefinition, terminalOutputToolDefinition } from './terminal';

const DEFINITIONS: Readonly<Record<DesktopToolName, ToolDefinition>> = {
  workspace_list_files: builtin('workspace_list_files'),
  workspace_read_file: builtin('workspace_read_file'),
  workspace_search: builtin('workspace_search'),
  workspace_glob: builtin('workspace_glob'),
  workspace_write: builtin('workspace_write'),
  workspace_edit: builtin('workspace_edit'),
  workspace_apply_patch: builtin('workspace_apply_patch'),
  git_diff: builtin('git_diff'),
  terminal_run: builtin('terminal_run'),
  todo_write: builtin('todo_write'),
  web_fetch: builtin('web_fetch'),
  agent: builtin('agent'),
  terminal_output: terminalOutputToolDefinition,
  terminal_kill: terminalKillToolDefinition,
  skill_load: skillLoadToolDefinition,
  platform_status: platformStatusToolDefinition,
  platform_connect: platformConnectToolDefinition,
  platform_deploy: platformDeployToolDefinition,
  generate_image: generateImageToolDefinition,
  generate_avatar_video: generateAvatarVideoToolDefinition,
  ask_choice: askChoiceToolDefinition,
  fill_blanks: fillBlanksToolDefinition,
  preview_open: previewOpenToolDefinition,
  browser_open: browserOpenToolDefinition,
  preview_click: previewClickToolDefinition,
  preview_type: previewTypeToolDefinition,
  preview_screenshot: previewScreenshotToolDefinition,
  preview_console: previewConsoleToolDefinition,
};

/** Names of the tools that the desktop shares with other apps, such as editors. */
export const DESKTOP_BUILTIN_TOOLS = builtInToolNames.filter(
  (name): name is DesktopToolName => name in DEFINITIONS,
);

/** Tools that exist only on the desktop. */
export const DESKTOP_LOCAL_TOOL_DEFINITIONS = Object.values(DEFINITIONS).filter(
  ({ name }) => !builtInToolNames.includes(name),
);

/** Returns every tool that the desktop itself can offer, in the order in which they are sent to the model. */
export function desktopToolUniverse(): ToolDefinition[] {
  return [...DESKTOP_BUILTIN_TOOLS.map(builtin), ...DESKTOP_LOCAL_TOOL_DEFINITIONS];
}

export const getDesktopAppTools = desktopToolUniverse;

export function builtin(name: ToolName): ToolDefinition {
  const definition = builtInToolDefinitions.find((candidate) => candidate.name === name);
  if (!definition) throw new Error(`builtin tool definition missing: ${name}`);
  return definition;
}

/** Sorts the names in the order of `desktopToolUniverse`. Throws if a name is missing there. */
export function orderedBuiltinFirst(names: readonly string[]): string[] {
  const known = desktopToolUniverse().map(({ name }) => name);
  const unlisted = names.filter((name) => !known.includes(name));
  if (unlisted.length > 0) throw new Error(`desktop tool not listed: ${unlisted.join(', ')}`);
  return known.filter((name) => names.includes(name));
}
