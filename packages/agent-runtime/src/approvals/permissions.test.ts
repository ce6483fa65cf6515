/*
 * Checks two decisions with tables: which rule a shell command leaves behind, and which reason, if
 * any, lets a call run without a card. Rows of the second table name only the fields that differ
 * from defaults under which nothing is approved.
 */
import { expect, test } from 'vitest';
import { allowRuleFor, evaluatePermission, type PermissionQuery } from './permissions';

const run = (command: unknown) => ({ toolName: 'terminal_run', toolInput: { command }, isShellTool: true });
const edit = { toolName: 'workspace_edit', toolInput: {} };

// A line break at the end is trimmed away, but one between words separates commands and prevents a
// rule. Quotes and backslashes keep inner spaces as they are. In the last row trimming leaves `rm
// my\`, which has lost part of the file name.
test.each<[string, string | undefined]>([
  [' git  status\t-s ', 'git status -s'],
  ['npm test\n', 'npm test'],
  ['npm test\nrm -rf src', undefined],
  ['npm test\r\nrm -rf src', undefined],
  ['git status && rm x', undefined],
  ['echo $HOME', undefined],
  ['cat a > b', undefined],
  ['  ', undefined],
  ['rm  my\\  file', 'rm  my\\  file'],
  ['cat  "a  b"', 'cat  "a  b"'],
  ['rm my\\ ', undefined],
])('the rule for %j allows %j', (command, allowed) => {
  const rule = allowRuleFor('terminal_run', { command }, true);
  expect(rule).toEqual(allowed === undefined ? undefined : { toolName: 'terminal_run', command: allowed });
});

/**
 * The command is in normalized form because rules are compared as exact strings.
 */
const rules = [{ toolName: 'terminal_run', command: 'git status' }, { toolName: 'workspace_edit' }];

// A remembered command does not cover a longer one that starts with it. The row without a sandbox
// fails although both its rule and its mode would allow the call.
test.each<[string, Partial<PermissionQuery>, string | undefined]>([
  ['a remembered command', { ...run('git  status'), allowRules: rules }, '허용 규칙 — `git status`'],
  ['a longer command', { ...run('git status -s'), allowRules: rules }, undefined],
  ['the same words on two lines', { ...run('git\nstatus'), allowRules: rules }, undefined],
  [
    'a remembered command without a sandbox',
    { ...run('git status'), allowRules: rules, mode: 'auto', shellSandboxActive: false },
    undefined,
  ],
  ['a remembered edit tool', { ...edit, allowRules: rules }, '허용 규칙 — workspace_edit'],
  ['an edit', edit, undefined],
  ['an edit with edits allowed', { ...edit, mode: 'acceptEdits' }, '편집 자동 승인 — workspace_edit'],
  ['an edit with all allowed', { ...edit, mode: 'auto' }, '자동 승인 모드 — workspace_edit'],
  ['a command with edits allowed', { ...run('ls'), mode: 'acceptEdits' }, undefined],
  [
    'a command with all allowed',
    { ...run('ls | wc'), mode: 'auto' },
    '자동 승인 모드 (샌드박스 활성) — terminal_run',
  ],
  ['a tool of an MCP server', { toolName: 'mcp__notes__add', mode: 'auto' }, undefined],
  [
    'a deploy, whatever is stored',
    {
      toolName: 'platform_deploy',
      isShellTool: true,
      mode: 'auto',
      allowRules: [{ toolName: 'platform_deploy' }],
    },
    undefined,
  ],
])('%s', (_, query, reason) => {
  // The sandbox is active by default, and `query` comes last so that a row can override it.
  const defaults = { mode: 'ask', allowRules: [], toolName: '', toolInput: {} } as const;
  expect(evaluatePermission({ ...defaults, isShellTool: false, shellSandboxActive: true, ...query })).toBe(
    reason,
  );
});
