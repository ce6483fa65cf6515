import { mkdtempSync, readFileSync, rmSync, utimesSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { builtin } from './definitions/desktop-tools';
import { createDesktopToolHost } from './desktop-tool-host';
import type { ToolRegistration } from './types';

let workspaceRoot: string;

beforeEach(() => {
  installNodeRunnerPlatform();
  workspaceRoot = mkdtempSync(join(tmpdir(), 'desktop-tools-'));
});
afterEach(() => {
  vi.unstubAllEnvs();
  rmSync(workspaceRoot, { recursive: true, force: true });
});

test('lists its tools in a fixed order, and runs each of them', async () => {
  vi.stubEnv('ZOLT_SANDBOX', '0');
  const foreign: ToolRegistration = {
    definition: { ...builtin('git_diff'), name: 'mcp__notes__add' },
    execute: async () => [{ type: 'text', text: 'noted' }],
  };
  const host = createDesktopToolHost({
    workspaceRoot,
    agentLauncher: async ({ prompt }) => ({ text: '', failed: prompt === 'fail', stopReason: 'end_turn' }),
    askChoice: async ({ requestId }) => Promise.reject(new Error(`asked in ${requestId}`)),
    fillBlanks: async ({ requestId }) => Promise.reject(new Error(`filled in ${requestId}`)),
    mcpTools: [foreign, { ...foreign, definition: builtin('git_diff') }],
  });
  const about = { title: 'Greet', summary: '' };
  const hunks = [{ oldStartLine: 2, oldLineCount: 0, newLines: ['again'] }];
  const shell = { shellId: '000000' };
  const calls: [string, object, string][] = [
    ['workspace_write', { ...about, file_path: 'a.txt', content: 'hello\n' }, 'Wrote 6 bytes'],
    [
      'workspace_edit',
      { ...about, file_path: 'a.txt', old_string: 'hello', new_string: 'hi' },
      'Applied 1 replacement',
    ],
    [
      'workspace_apply_patch',
      { ...about, operations: [{ type: 'patch_hunks', path: 'a.txt', hunks }] },
      'a.txt: applied 1/1 hunk(s)',
    ],
    ['workspace_read_file', { path: 'a.txt' }, '   2: again'],
    ['workspace_list_files', {}, '\na.txt'],
    ['workspace_glob', { pattern: '*.txt' }, '\na.txt'],
    ['workspace_search', { query: 'again' }, 'a.txt:2: again'],
    ['git_diff', {}, 'is not a git repository'],
    ['terminal_run', { ...about, purpose: 'other', command: 'cat a.txt' }, 'hi\nagain'],
    ['terminal_output', shell, "No background shell with id '000000'. Check"],
    ['terminal_kill', shell, "No background shell with id '000000'."],
    ['skill_load', { name: 'maze' }, "Unknown skill 'maze'. No skills are available."],
    ['todo_write', { todos: [] }, 'Cleared the todo list.'],
    ['agent', { description: 'x', prompt: 'fail', subagent_type: 'explore' }, '(sub-agent returned no text)'],
    [
      'ask_choice',
      { questions: [{ question: 'Which?', header: '', options: [{ label: 'A' }, { label: 'B' }] }] },
      'asked in call_1',
    ],
    ['fill_blanks', { lines: [{ text: '{a}' }], blanks: [{ id: 'a', type: 'text' }] }, 'filled in call_1'],
    ['mcp__notes__add', {}, 'noted'],
    ['web_fetch', { url: 'http://a.example/', prompt: 'x' }, 'web_fetch refuses non-HTTPS URLs.'],
  ];
  for (const [name, input, answer] of calls) {
    const request = { toolUseId: 'call_1', name, input };
    const { content } = await host.execute(request, new AbortController().signal);
    expect(JSON.stringify(content), name).toContain(JSON.stringify(answer).slice(1, -1));
  }
  expect(readFileSync(join(workspaceRoot, 'a.txt'), 'utf8')).toBe('hi\nagain\n');
  expect(host.catalog.map(({ name }) => name)).toEqual([
    'workspace_list_files',
    'workspace_search',
    'web_fetch',
    'agent',
    'workspace_glob',
    'workspace_read_file',
    'git_diff',
    'todo_write',
    'workspace_edit',
    'workspace_write',
    'workspace_apply_patch',
    'terminal_run',
    'terminal_output',
    'terminal_kill',
    'skill_load',
    'ask_choice',
    'fill_blanks',
    'mcp__notes__add',
  ]);
  const alone = createDesktopToolHost({ workspaceRoot }).catalog.map(({ name }) => name);
  expect(alone).toHaveLength(14);
});

test('does not patch or overwrite a file that the student has changed since the agent read it', async () => {
  const host = createDesktopToolHost({ workspaceRoot });
  const file = join(workspaceRoot, 'a.txt');
  const about = { title: 'Change', summary: '' };
  const call = async (name: string, input: object) => {
    const { content } = await host.execute(
      { toolUseId: 'call', name, input: { ...about, ...input } },
      new AbortController().signal,
    );
    return content[0]?.type === 'error' ? content[0].message : readFileSync(file, 'utf8');
  };
  const read = () =>
    host.execute(
      { toolUseId: 'call', name: 'workspace_read_file', input: { path: 'a.txt' } },
      new AbortController().signal,
    );
  const hunks = [{ oldStartLine: 1, oldLineCount: 1, newLines: ['ONE'] }];
  const patch = { operations: [{ type: 'patch_hunks', path: './a.txt', hunks }] };
  const write = { file_path: 'a.txt', content: 'new' };

  writeFileSync(file, 'one\n');
  expect(await call('workspace_apply_patch', patch)).toContain('is not as you last read it');
  await read();
  writeFileSync(file, 'mine\none\n');
  for (const [name, input] of [
    ['workspace_apply_patch', patch],
    ['workspace_write', write],
  ] as const) {
    expect(await call(name, input)).toContain('is not as you last read it');
  }
  const edit = { file_path: 'a.txt', old_string: 'one', new_string: 'two' };
  expect(await call('workspace_edit', edit)).toBe('mine\ntwo\n');
  expect(await call('workspace_write', write)).toContain('is not as you last read it');
  await read();
  expect(await call('workspace_apply_patch', patch)).toBe('ONE\ntwo\n');
  hunks[0]?.newLines.push('more');
  expect(await call('workspace_apply_patch', patch)).toBe('ONE\nmore\ntwo\n');
  // The last patch has moved the lines, so the agent must read them again.
  writeFileSync(join(workspaceRoot, 'b.txt'), 'unread\n');
  patch.operations.push({ type: 'patch_hunks', path: 'b.txt', hunks });
  expect(await call('workspace_apply_patch', patch)).toMatch(
    /^'a.txt' is not as you last read it: your own change .*\n'b.txt' is not as you last read it, or /,
  );
  utimesSync(file, 1, 1); // a new modification time alone is no change
  expect(await call('workspace_write', write)).toBe('new');
});

test('patches only lines that the agent has read, and overwrites a file only if the agent has read all of it', async () => {
  const host = createDesktopToolHost({ workspaceRoot });
  const file = join(workspaceRoot, 'b.txt');
  const call = async (name: string, input: object) => {
    await host.execute({ toolUseId: 'call', name, input }, new AbortController().signal);
    return readFileSync(file, 'utf8');
  };
  const patch = (...changes: [number, number, ...string[]][]) => {
    const operations = changes.map(([oldStartLine, oldLineCount, ...newLines]) => ({
      type: 'patch_hunks',
      path: 'b.txt',
      hunks: [{ oldStartLine, oldLineCount, newLines }],
    }));
    return call('workspace_apply_patch', { title: 'Change', summary: '', operations });
  };
  writeFileSync(file, '1\n2\n3\n4\n');
  await call('workspace_read_file', { path: 'b.txt' });
  const patched = await patch([1, 1, '1', 'new'], [4, 1]);
  expect(patched).toBe('1\nnew\n2\n3\n');
  expect(await patch([3, 1, 'three'])).toBe(patched);
  await call('workspace_read_file', { path: 'b.txt', endLine: 2 });
  expect(await patch([3, 1, 'three'])).toBe(patched);
  expect(await patch([1, 1, 'one'])).toBe('one\nnew\n2\n3\n');

  const write = { title: 'Change', summary: '', file_path: 'b.txt', content: '1\n2\n' };
  writeFileSync(file, '1\n2\nby the student');
  await call('workspace_read_file', { path: 'b.txt', endLine: 2 });
  expect(await call('workspace_write', write)).toContain('by the student');
  writeFileSync(file, `${'x\n'.repeat(20_000)}${'x'.repeat(60_000)}\nby the student`);
  for (const startLine of [1, 7_502, 14_446, 20_001, 20_002]) {
    await call('workspace_read_file', { path: 'b.txt', startLine }); // long results are cut, and none shows line 7501
  }
  const refusal = await host.refuse?.({ toolUseId: 'call', name: 'workspace_write', input: write });
  expect(JSON.stringify(refusal)).toContain('from line 7501 on');
  await call('workspace_read_file', { path: 'b.txt', startLine: 7_501, endLine: 7_501 });
  expect(await call('workspace_write', write)).toBe('1\n2\n');

  writeFileSync(file, 'x'.repeat(300_000)); // too large for `workspace_read_file`
  await call('workspace_read_file', { path: 'b.txt' });
  expect(await call('workspace_write', write)).toHaveLength(300_000);
});
