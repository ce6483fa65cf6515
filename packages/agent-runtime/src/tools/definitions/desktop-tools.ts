import { isOneOf } from '@zolt/agent-protocol/records';
import { builtInToolDefinitions, type ToolDefinition } from '@zolt/agent-protocol/tools';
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

/** The built-in tools that the desktop can run. */
export const DESKTOP_BUILTIN_TOOLS: readonly DesktopToolName[] = [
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

/** The tools that only the desktop has, in the order in which a model is offered them. */
export const DESKTOP_LOCAL_TOOL_DEFINITIONS: readonly ToolDefinition[] = [
  terminalOutputToolDefinition,
  terminalKillToolDefinition,
  skillLoadToolDefinition,
  platformStatusToolDefinition,
  platformConnectToolDefinition,
  platformDeployToolDefinition,
  generateImageToolDefinition,
  generateAvatarVideoToolDefinition,
  askChoiceToolDefinition,
  fillBlanksToolDefinition,
  previewOpenToolDefinition,
  browserOpenToolDefinition,
  previewClickToolDefinition,
  previewTypeToolDefinition,
  previewScreenshotToolDefinition,
  previewConsoleToolDefinition,
];

/** Everything that the desktop can serve, in the order in which a model is offered it. */
export function desktopToolUniverse(): ToolDefinition[] {
  const builtins = builtInToolDefinitions.filter(({ name }) => isOneOf(DESKTOP_BUILTIN_TOOLS, name));
  return [...builtins, ...DESKTOP_LOCAL_TOOL_DEFINITIONS];
}

export const getDesktopAppTools = desktopToolUniverse;

export function builtin(name: ToolName): ToolDefinition {
  const definition = builtInToolDefinitions.find((candidate) => candidate.name === name);
  if (!definition) throw new Error(`builtin tool definition missing: ${name}`);
  return definition;
}

/** Puts the names of desktop tools in the order in which a model is offered them. */
export function orderedBuiltinFirst(names: readonly string[]): string[] {
  const known = desktopToolUniverse().map(({ name }) => name);
  const unlisted = names.filter((name) => !known.includes(name));
  if (unlisted.length > 0) throw new Error(`desktop tool not listed: ${unlisted.join(', ')}`);
  return known.filter((name) => names.includes(name));
}
