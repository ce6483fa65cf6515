import { expect, it } from 'vitest';
import { builtInToolDefinitions, builtInToolNames } from './tools';
import { formatSchemaErrors, validateAgainstSchema } from './tools/schema-validator';

function check(name: string, input: unknown): string {
  const tool = builtInToolDefinitions.find((definition) => definition.name === name);
  if (!tool) throw new Error(`no tool ${name}`);
  return formatSchemaErrors(validateAgainstSchema(tool.inputSchema, input));
}

it('lists the tools in order, and requires approval for those that change something', () => {
  expect(builtInToolNames).toEqual([
    'workspace_list_files',
    'workspace_search',
    'web_fetch',
    'agent',
    'workspace_glob',
    'workspace_read_file',
    'diagnostics_read',
    'git_diff',
    'todo_write',
    'workspace_edit',
    'workspace_write',
    'workspace_apply_patch',
    'terminal_run',
    'git_diff_staged',
    'symbol_resolve',
    'report_progress',
  ]);
  const changing = builtInToolDefinitions.filter(({ sideEffect }) => sideEffect !== 'none');
  expect(changing.map(({ name }) => name)).toEqual([
    'workspace_edit',
    'workspace_write',
    'workspace_apply_patch',
    'terminal_run',
  ]);
  expect(builtInToolDefinitions.filter((tool) => tool.approvalPolicy === 'approval_required')).toEqual(
    changing,
  );
});

it('keeps the members of each definition in the order in which they are sent', () => {
  for (const row of JSON.parse(JSON.stringify(builtInToolDefinitions))) {
    expect(Object.keys(row)).toEqual(['name', 'description', 'approvalPolicy', 'sideEffect', 'inputSchema']);
  }
});

const run = { title: 't', summary: '', purpose: 'build', command: 'make' };
const patch = (operation: object) => ({ title: 't', summary: '', operations: [operation] });

it.each([
  ['git_diff', {}, ''],
  ['git_diff', { staged: true }, '$.staged: unknown field "staged"'],
  ['workspace_list_files', { maxResults: 1000 }, ''],
  ['workspace_list_files', { maxResults: 1001 }, '$.maxResults: expected <= 1000'],
  [
    'workspace_search',
    { query: '', maxResults: 0, extra: true },
    '$.query: expected at least 1 character(s); $.maxResults: expected >= 1; $.extra: unknown field "extra"',
  ],
  ['workspace_search', { query: 'x', lines_context: 0 }, ''],
  ['workspace_search', { query: 'x', lines_context: 21 }, '$.lines_context: expected <= 20'],
  [
    'agent',
    { description: 'd', prompt: 'p', subagent_type: 'plan' },
    '$.subagent_type: expected one of "explore", "general"',
  ],
  ['todo_write', { todos: [] }, ''],
  [
    'workspace_edit',
    {},
    ['title', 'summary', 'file_path', 'old_string', 'new_string']
      .map((key) => `$: missing required field "${key}"`)
      .join('; '),
  ],
  ['workspace_write', { title: 't', summary: '', file_path: 'a', content: '' }, ''],
  ['workspace_apply_patch', { ...patch({}), operations: [] }, '$.operations: expected at least 1 item(s)'],
  ['workspace_apply_patch', patch({ type: 'create', path: 'a' }), ''],
  [
    'workspace_apply_patch',
    patch({ type: 'patch_hunks', path: 'a', hunks: [{ oldStartLine: 0, oldLineCount: 0, newLines: [] }] }),
    '$.operations[0].hunks[0].oldStartLine: expected >= 1',
  ],
  ['terminal_run', { ...run, timeoutMs: 600_000 }, ''],
  ['terminal_run', { ...run, timeoutMs: 99 }, '$.timeoutMs: expected >= 100'],
  [
    'terminal_run',
    { ...run, purpose: 'deploy' },
    '$.purpose: expected one of "install_deps", "run_tests", "typecheck", "build", "lint", "format", "run_script", "other"',
  ],
])('checks the input of %s: %j', (name, input, errors) => {
  expect(check(name, input)).toBe(errors);
});
