import { executeTodoWrite, type TodoItem } from '@zolt/runner-core/tools/todo-write';
import { executeWebFetch, type WebFetchInput } from '@zolt/runner-core/tools/web-fetch';
import { executeGitDiff } from './git-diff';
import { builtin, desktopToolUniverse } from './portable/tool-definitions';
import {
  executeWorkspaceGlob,
  executeWorkspaceListFiles,
  executeWorkspaceReadFile,
  executeWorkspaceSearch,
} from './portable/workspace-read-tools';
import {
  executeWorkspaceApplyPatch,
  executeWorkspaceEdit,
  executeWorkspaceWrite,
} from './portable/workspace-write-tools';
import {
  executeTerminalKill,
  executeTerminalOutput,
  executeTerminalRun,
  terminalKillToolDefinition,
  terminalOutputToolDefinition,
} from './terminal-tools';
import { createToolHostCore } from './tool-host-core';
import type { CatalogToolHost, ToolRegistration } from './types';

export interface DesktopToolHostOptions {
  /** The folder that the agent works in. */
  workspaceRoot: string;
  /** The app's own data, which commands may not read. */
  userDataDir?: string;
}

export function createDesktopToolHost(options: DesktopToolHostOptions): CatalogToolHost {
  return createToolHostCore(desktopRegistrations(options));
}

/** In the order in which the model is offered the tools. */
export function desktopRegistrations(options: DesktopToolHostOptions): ToolRegistration[] {
  const registrations = [...workspaceRegistrations(options), ...nodeRegistrations(options)];
  const byName = new Map(registrations.map((registration) => [registration.definition.name, registration]));
  return orderedBuiltinFirst([...byName.keys()]).flatMap((name) => byName.get(name) ?? []);
}

export function orderedBuiltinFirst(names: readonly string[]): string[] {
  return desktopToolUniverse()
    .map(({ name }) => name)
    .filter((name) => names.includes(name));
}

export function workspaceRegistrations({ workspaceRoot }: DesktopToolHostOptions): ToolRegistration[] {
  const onWorkspace = (
    name: string,
    execute: (input: unknown, root: string) => ReturnType<ToolRegistration['execute']>,
  ): ToolRegistration => ({
    definition: builtin(name),
    execute: ({ input }) => execute(input, workspaceRoot),
  });
  return [
    onWorkspace('workspace_list_files', executeWorkspaceListFiles),
    onWorkspace('workspace_read_file', executeWorkspaceReadFile),
    onWorkspace('workspace_search', executeWorkspaceSearch),
    onWorkspace('workspace_glob', executeWorkspaceGlob),
    onWorkspace('workspace_write', executeWorkspaceWrite),
    onWorkspace('workspace_edit', executeWorkspaceEdit),
    {
      definition: builtin('workspace_apply_patch'),
      execute: ({ toolUseId, input }) => executeWorkspaceApplyPatch(toolUseId, input, workspaceRoot),
    },
    {
      definition: builtin('todo_write'),
      execute: async ({ input }) => executeTodoWrite(input as { todos: TodoItem[] }).content,
    },
    {
      definition: builtin('web_fetch'),
      execute: async ({ input }, signal) => (await executeWebFetch(input as WebFetchInput, signal)).content,
    },
  ];
}

/** The tools that need a real computer under them. */
export function nodeRegistrations(options: DesktopToolHostOptions): ToolRegistration[] {
  return [
    { definition: builtin('git_diff'), execute: () => executeGitDiff(options.workspaceRoot) },
    {
      definition: builtin('terminal_run'),
      execute: ({ toolUseId, input }, signal) => executeTerminalRun(input, { ...options, toolUseId, signal }),
    },
    {
      definition: terminalOutputToolDefinition,
      execute: ({ input }) => executeTerminalOutput(input, options),
    },
    { definition: terminalKillToolDefinition, execute: ({ input }) => executeTerminalKill(input, options) },
  ];
}
