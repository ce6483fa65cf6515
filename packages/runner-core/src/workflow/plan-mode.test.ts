/*
 * Checks both ends of plan mode: which tools are offered while a plan is prepared, and the message
 * that later has the plan carried out.
 */
import type { ToolDefinition } from '@zolt/agent-protocol/tools';
import { expect, test } from 'vitest';
import { buildExecutionMessage, filterReadOnlyTools } from './plan-mode';

test('offers only tools that are harmless both by name and by definition', () => {
  // Harmless by default, so a tool below is refused either for its name or for the members it
  // overrides.
  const tool = (name: string, declared: Partial<ToolDefinition> = {}): ToolDefinition => ({
    name,
    description: '',
    approvalPolicy: 'auto',
    sideEffect: 'none',
    inputSchema: { type: 'object' },
    ...declared,
  });
  // Names are compared whole: `mcp__notes__git_diff` does not pass for `git_diff`.
  const offered = filterReadOnlyTools([
    tool('git_diff'),
    tool('workspace_write', { approvalPolicy: 'approval_required', sideEffect: 'writes_workspace' }),
    tool('web_fetch'),
    tool('mcp__notes__git_diff'),
    tool('workspace_read_file', { approvalPolicy: 'approval_required' }),
    tool('preview_console', { sideEffect: 'runs_command' }),
    tool('workspace_list_files'),
  ]);
  expect(offered.map(({ name }) => name)).toEqual(['git_diff', 'workspace_list_files']);
});

const INSTRUCTION = 'Execute the following plan you produced. Stay within its scope.';

// Only the end of the whole message is trimmed. The quoted empty line keeps its space before a
// follow-up, while an empty plan ends in a bare `>`.
test.each([
  { plan: '1. Edit\r\n2. Test', followUp: ' \n', message: `${INSTRUCTION}\n\n> 1. Edit\n> 2. Test` },
  { plan: '1. Edit\n', followUp: '  in blue ', message: `${INSTRUCTION}\n\n> 1. Edit\n> \n\n\nin blue` },
  { plan: '', followUp: '', message: `${INSTRUCTION}\n\n>` },
])('quotes the plan $plan with the follow-up "$followUp"', ({ plan, followUp, message }) => {
  expect(buildExecutionMessage(plan, followUp)).toBe(message);
});
