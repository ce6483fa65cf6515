import type { AttachmentRef } from '@zolt/agent-protocol/conversation';
import { expect, it } from 'vitest';
import type { AttachmentKind, ToolOutcome } from '../engine-types';
import { djb2 } from '../hash';
import { createRecordingToolHost, failedOutcome, textOutcome } from '../testing/scripted-provider';
import { enforceBudget, type MaterializedAttachment, materializeAttachment } from './attachments';

const range = { startLine: 2, endLine: 4 };

it.each<{ ref: AttachmentRef; tool?: string; input?: object; label: string; header: string }>([
  {
    ref: { kind: 'file', path: 'a & "b".txt' },
    tool: 'workspace_read_file',
    input: { path: 'a & "b".txt' },
    label: 'a & "b".txt',
    header: 'kind="file" path="a &amp; &quot;b&quot;.txt"',
  },
  {
    ref: { kind: 'file', path: 'a.txt', range },
    tool: 'workspace_read_file',
    input: { path: 'a.txt', startLine: 2, endLine: 4 },
    label: 'a.txt',
    header: 'kind="file" path="a.txt" startLine="2" endLine="4"',
  },
  {
    ref: { kind: 'editor', path: 'a.txt' },
    tool: 'workspace_read_file',
    input: { path: 'a.txt' },
    label: 'a.txt',
    header: 'kind="editor" path="a.txt"',
  },
  {
    ref: { kind: 'selection', path: 'a.txt', range },
    tool: 'workspace_read_file',
    input: { path: 'a.txt', startLine: 2, endLine: 4 },
    label: 'a.txt',
    header: 'kind="selection" path="a.txt" startLine="2" endLine="4"',
  },
  {
    ref: { kind: 'folder', path: 'src', depth: 2 },
    tool: 'workspace_list_files',
    input: {},
    label: 'src',
    header: 'kind="folder" path="src" depth="2"',
  },
  {
    ref: { kind: 'symbol', name: 'main', preferredPath: 'a.ts' },
    tool: 'symbol_resolve',
    input: { name: 'main', preferredPath: 'a.ts' },
    label: 'main',
    header: 'kind="symbol" name="main" preferredPath="a.ts"',
  },
  {
    ref: { kind: 'git', mode: 'staged' },
    tool: 'git_diff_staged',
    input: {},
    label: 'staged',
    header: 'kind="git" mode="staged"',
  },
  {
    ref: { kind: 'git', mode: 'head' },
    tool: 'git_diff',
    input: {},
    label: 'diff',
    header: 'kind="git" mode="head"',
  },
  {
    ref: { kind: 'docs', url: 'https://a.b' },
    label: 'https://a.b',
    header: 'kind="docs" url="https://a.b"',
  },
])('reads $header', async ({ ref, tool, input, label, header }) => {
  const toolHost = createRecordingToolHost(() => textOutcome('body'));
  const attachment = await materializeAttachment(ref, toolHost, { id: 'att_1' });
  const body = tool ? 'body' : '(content fetched by ZOLT Cloud)';
  const block = `<<attachment id="att_1" ${header}>>\n${body}\n<<end attachment id="att_1">>`;
  expect(attachment).toMatchObject({
    label,
    block,
    charCount: block.length,
    truncated: false,
    failed: false,
  });
  expect(toolHost.calls).toEqual(tool ? [{ toolUseId: 'materializer_att_1', name: tool, input }] : []);
});

it.each<{ outcome: ToolOutcome; body: string }>([
  { outcome: textOutcome('1234'), body: '1234' },
  { outcome: textOutcome('12345'), body: '1234\n[...truncated]' },
  { outcome: textOutcome('123😀'), body: '123\n[...truncated]' },
  { outcome: failedOutcome('No such file'), body: 'Attachment refused: No such file' },
  { outcome: { content: [], failed: true }, body: 'Attachment refused: tool failed' },
  {
    outcome: {
      content: [
        { type: 'text', text: 'a' },
        { type: 'image', mediaType: 'image/png', data: 'AAAA' },
        { type: 'json', data: 12 },
      ],
      failed: false,
    },
    body: 'a\n12',
  },
])('shows "$body"', async ({ outcome, body }) => {
  const ref: AttachmentRef = { kind: 'file', path: 'a.txt' };
  const toolHost = createRecordingToolHost(() => outcome);
  const attachment = await materializeAttachment(ref, toolHost, { id: 'att_1', caps: { file: 4 } });
  expect(attachment.block.split('\n').slice(1, -1).join('\n')).toBe(body);
  expect(attachment.truncated).toBe(body.endsWith('[...truncated]'));
  expect(attachment.failed).toBe(outcome.failed);
});

it('notices a change in the selected text, even beyond the part that the model reads', async () => {
  const now = `${'x'.repeat(3_000)} new`;
  const select = (contentHash?: string) =>
    materializeAttachment(
      { kind: 'selection', path: 'a.txt', range, ...(contentHash !== undefined && { contentHash }) },
      createRecordingToolHost(() => textOutcome(now)),
      { id: 'att_1' },
    );
  const changed = await select(djb2(`${'x'.repeat(3_000)} old`));
  expect(changed).toMatchObject({ drifted: true, truncated: true, contentHash: djb2(now) });
  expect(changed.block).toContain('x\n[...truncated]\n(selection content changed since attachment)\n<<end');
  expect(await select(djb2(now))).toMatchObject({ drifted: false });
  expect(await select()).toMatchObject({ drifted: false });
});

it('marks an attachment of an unknown kind as failed', async () => {
  const ref = { kind: 'hologram' } as unknown as AttachmentRef;
  const attachment = await materializeAttachment(ref, createRecordingToolHost(), { id: 'att_1' });
  expect(attachment).toMatchObject({ failed: true, label: 'hologram' });
});

function sized(kind: AttachmentKind, charCount: number, id = kind as string): MaterializedAttachment {
  return { id, kind, label: id, block: '', charCount, truncated: false, failed: false };
}

it('drops the least useful kinds of attachments first, and the largest within a kind', () => {
  const kinds: AttachmentKind[] = ['docs', 'selection', 'git', 'file', 'editor', 'symbol', 'folder'];
  const everything = kinds.map((kind) => sized(kind, 10));
  expect(enforceBudget(everything, { totalCharCap: 0 }).dropped.map(({ kind }) => kind)).toEqual([
    'docs',
    'git',
    'folder',
    'symbol',
    'file',
    'editor',
    'selection',
  ]);

  const files = [sized('file', 30_000, 'small'), sized('file', 40_000, 'large'), sized('editor', 20_000)];
  expect(enforceBudget(files)).toEqual({
    kept: [files[0], files[2]],
    dropped: [files[1]],
    warnings: ['Dropped @file:large to fit context (40000 chars).'],
    totalChars: 50_000,
  });
  expect(enforceBudget([sized('file', 60_000)])).toMatchObject({
    dropped: [],
    warnings: [],
    totalChars: 60_000,
  });
});
