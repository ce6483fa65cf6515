import type { ToolName } from '@zolt/agent-protocol/tools/tool-rules';
import { ATTACHMENT_CALL } from '@zolt/runner-core/messages/attachments';
import { executeTodoWrite, type TodoItem } from '@zolt/runner-core/tools/todo-write';
import { executeWebFetch, type WebFetchInput } from '@zolt/runner-core/tools/web-fetch';
import type { PatchOperation, PatchProposal } from '@zolt/runner-core/tools/workspace-patch';
import { builtin } from '../definitions/desktop-tools';
import { createSeenFiles, type SeenFiles } from '../portable/seen-files';
import {
  executeWorkspaceGlob,
  executeWorkspaceListFiles,
  executeWorkspaceReadFile,
  executeWorkspaceSearch,
  type ReadFileInput,
} from '../portable/workspace-read-tools';
import {
  type EditInput,
  executeWorkspaceApplyPatch,
  executeWorkspaceEdit,
  executeWorkspaceWrite,
  type WriteInput,
} from '../portable/workspace-write-tools';
import type { ToolRegistration } from '../types';

export interface WorkspaceToolsOptions {
  /** The folder that the agent works in. */
  workspaceRoot: string;
  /** What the agent has read earlier in this conversation. By default, nothing. */
  seen?: SeenFiles;
}

export function workspaceRegistrations({
  workspaceRoot,
  seen = createSeenFiles(workspaceRoot),
}: WorkspaceToolsOptions): ToolRegistration[] {
  const onWorkspace = (
    name: ToolName,
    execute: (input: unknown, root: string) => ReturnType<ToolRegistration['execute']>,
  ): ToolRegistration => ({
    definition: builtin(name),
    execute: ({ input }) => execute(input, workspaceRoot),
  });
  const writing = (
    name: ToolName,
    changesOf: (input: unknown) => PatchOperation[],
    execute: ToolRegistration['execute'],
  ): ToolRegistration => ({
    definition: builtin(name),
    refuse: (input) => seen.refuse(changesOf(input)),
    execute: (request, signal) => seen.write(changesOf(request.input), () => execute(request, signal)),
  });
  return [
    onWorkspace('workspace_list_files', executeWorkspaceListFiles),
    {
      definition: builtin('workspace_read_file'),
      execute({ toolUseId, input }) {
        const read = () => executeWorkspaceReadFile(input, workspaceRoot);
        // An attachment does not count as read, because its text may be shortened before the model gets it.
        return toolUseId.startsWith(ATTACHMENT_CALL) ? read() : seen.read(input as ReadFileInput, read);
      },
    },
    onWorkspace('workspace_search', executeWorkspaceSearch),
    onWorkspace('workspace_glob', executeWorkspaceGlob),
    writing(
      'workspace_write',
      (input) => [{ type: 'replace', path: (input as WriteInput).file_path }],
      ({ input }) => executeWorkspaceWrite(input, workspaceRoot),
    ),
    onWorkspace('workspace_edit', (input, root) =>
      seen.edit(input as EditInput, () => executeWorkspaceEdit(input, root)),
    ),
    writing(
      'workspace_apply_patch',
      (input) => (input as PatchProposal).operations,
      ({ toolUseId, input }) => executeWorkspaceApplyPatch(toolUseId, input, workspaceRoot),
    ),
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
