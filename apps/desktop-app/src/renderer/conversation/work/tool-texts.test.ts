import { translate } from '@zolt/agent-runtime/i18n/catalog';
import { expect, test } from 'vitest';
import type { Translate } from '../../page';
import {
  describeInput,
  describeTool,
  friendlyToolName,
  toolArg,
  toolChangeBadge,
  toolDiffHtml,
} from './tool-texts';

const t: Translate = (key, params) => translate('en', key, params);

test.each([
  ['terminal_run', { command: 'x'.repeat(65) }, `${'x'.repeat(63)}…`],
  ['workspace_search', { query: 'abc', path: 'src' }, '"abc"'],
  ['workspace_glob', { pattern: '**/*.ts' }, '**/*.ts'],
  ['workspace_apply_patch', { operations: [{}, {}], summary: 'both' }, '2 places'],
  ['workspace_read_file', { file_path: 'C:\\work\\src\\main.py' }, 'main.py'],
  ['workspace_list_files', { path: 'src/pages/' }, 'pages'],
  ['agent', { summary: 'Look around' }, 'Look around'],
  ['constructor', {}, ''],
  ['terminal_run', 'ls', ''],
])('%s shows what it works on: %j', (name, input, expected) => {
  expect(toolArg(t, name, input)).toBe(expected);
});

test('a tool without a label gets a readable name', () => {
  expect([friendlyToolName(t, 'git_diff'), friendlyToolName(t, 'make_tea_now')]).toEqual([
    'Show changes',
    'make tea now',
  ]);
  expect(['terminal_run', 'generate_image', 'make_tea'].map((name) => describeTool(t, name))).toEqual([
    '💻 Run terminal command',
    'Run Generate image',
    'Run make_tea',
  ]);
});

const EDIT = { file_path: 'a.html', old_string: '<b>\r\nold', new_string: '' };
const PATCH = {
  operations: [
    { type: 'patch_hunks', path: 'a<b.ts', hunks: [{}, {}, {}] },
    { type: 'create' },
    { type: 'move', path: 'c' },
    {},
  ],
};

test.each([
  [
    'workspace_edit',
    EDIT,
    '+0 -2',
    '<span class="diff-remove">- &lt;b&gt;</span>\n<span class="diff-remove">- old</span>',
  ],
  [
    'workspace_write',
    { content: 'a\n' },
    '+2',
    '<span class="diff-add">+ a</span>\n<span class="diff-add">+ </span>',
  ],
  ['workspace_apply_patch', PATCH, '', 'Edit parts (3 places)  a&lt;b.ts\nCreate  ?\nmove  c\n?  ?'],
  ['workspace_read_file', { content: 'a' }, '', ''],
])('%s shows its change, escaped', (name, input, badge, html) => {
  expect(toolChangeBadge(name, input)).toBe(badge);
  expect(toolDiffHtml(t, name, input)).toBe(html);
});

test('long changes are cut', () => {
  const lines = 'x\n'.repeat(100);
  expect(toolDiffHtml(t, 'workspace_write', { content: lines }).split('\n')).toHaveLength(60);
  expect(
    toolDiffHtml(t, 'workspace_edit', { old_string: lines, new_string: lines }).split('\n'),
  ).toHaveLength(60);
});

test.each([
  ['workspace_edit', EDIT, 'Target: a.html'],
  ['terminal_run', {}, 'Command: ?'],
  ['platform_connect', { allowRotate: true }, t('approvalInput.platformConnectRotate')],
  ['platform_connect', {}, t('approvalInput.platformConnect')],
  ['agent', { summary: 'Look around' }, 'Look around'],
  ['agent', null, ''],
])('the approval card of %s describes the call', (name, input, expected) => {
  expect(describeInput(t, name, input)).toBe(expected);
});
