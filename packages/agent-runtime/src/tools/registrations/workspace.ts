import type { ToolName } from '@zolt/agent-protocol/tools/tool-rules';
import { executeTodoWrite, type TodoItem } from '@zolt/runner-core/tools/todo-write';
import { executeWebFetch, type WebFetchInput } from '@zolt/runner-core/tools/web-fetch';
import { builtin } from '../definitions/desktop-tools';
import {
  executeWorkspaceGlob,
  executeWorkspaceListFiles,
  executeWorkspaceReadFile,
  executeWorkspaceSearch,
} from '../portable/workspace-read-tools';
import {
  executeWorkspaceApplyPatch,
  executeWorkspaceEdit,
  executeWorkspaceWrite,
} from '../portable/workspace-write-tools';
import type { ToolRegistration } from '../types';

export interface WorkspaceToolsOptions {
  /** The folder that the agent works in. */
  workspaceRoot: string;
}

export function workspaceRegistrations({ workspaceRoot }: WorkspaceToolsOptions): ToolRegistration[] {
  const onWorkspace = (
    name: ToolName,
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
