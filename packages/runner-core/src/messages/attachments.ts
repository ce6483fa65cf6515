import type { AttachmentRef, LineRange } from '@zolt/agent-protocol/conversation';
import { cutText } from '@zolt/agent-protocol/whole-characters';
import type { AttachmentKind, ToolHost, ToolOutcome } from '../engine-types';
import { djb2 } from '../hash';
import { jsonTextOf } from '../json-text';

/** An attachment as the model reads it. Lengths count UTF-16 code units. */
export interface MaterializedAttachment {
  id: string;
  kind: AttachmentKind;
  label: string;
  /** The text with its opening and closing marker. */
  block: string;
  charCount: number;
  truncated: boolean;
  /** Whether the text could not be read. `block` then holds the reason. */
  failed: boolean;
  /** Selections only: the hash of the text as it is now. */
  contentHash?: string;
  /** Selections only: the text has changed since it was attached. */
  drifted?: boolean;
}

export interface MaterializeOptions {
  id: string;
  /** Maximum text length per kind. Overrides `DEFAULT_KIND_CAPS`. */
  caps?: Partial<Record<AttachmentKind, number>>;
  signal?: AbortSignal;
}

export interface BudgetOptions {
  totalCharCap?: number;
}

export interface BudgetResult {
  /** In their original order. */
  kept: MaterializedAttachment[];
  /** In the order in which they were dropped, like `warnings`. */
  dropped: MaterializedAttachment[];
  warnings: string[];
  totalChars: number;
}

export const DEFAULT_KIND_CAPS: Readonly<Record<AttachmentKind, number>> = {
  file: 6_000,
  folder: 2_000,
  symbol: 6_000,
  selection: 3_000,
  editor: 6_000,
  docs: 6_000,
  git: 8_000,
};

/** From most to least important. */
export const KEEP_PRIORITY: readonly AttachmentKind[] = [
  'selection',
  'editor',
  'file',
  'symbol',
  'folder',
  'git',
  'docs',
];

export const DEFAULT_TOTAL_CAP = 60_000;

/** Prefix for the ids of the tool calls that read attachments. */
export const ATTACHMENT_CALL = 'materializer_';

const TRUNCATED_MARKER = '\n[...truncated]';
const DRIFT_NOTE = '\n(selection content changed since attachment)';
const DOCS_BODY = '(content fetched by ZOLT Cloud)';

/** Reads the text of an attachment with a read-only tool. If the tool fails, the text gives the reason. */
export async function materializeAttachment(
  ref: AttachmentRef,
  toolHost: ToolHost,
  options: MaterializeOptions,
): Promise<MaterializedAttachment> {
  const { id, signal = new AbortController().signal } = options;
  const reader: Reader = {
    id,
    cap: options.caps?.[ref.kind] ?? DEFAULT_KIND_CAPS[ref.kind],
    read: (name, input = {}) => toolHost.execute({ toolUseId: ATTACHMENT_CALL + id, name, input }, signal),
  };
  switch (ref.kind) {
    case 'file':
      return materializeFile(ref, reader);
    case 'editor':
      return materializeEditor(ref, reader);
    case 'selection':
      return materializeSelection(ref, reader);
    case 'folder':
      return materializeFolder(ref, reader);
    case 'symbol':
      return materializeSymbol(ref, reader);
    case 'docs':
      return materializeDocs(ref, reader);
    case 'git':
      return materializeGit(ref, reader);
    default: {
      // Only a damaged conversation holds another kind. An error here would make every later turn fail.
      const { kind } = ref as AttachmentRef;
      return renderRefusal({ id, kind, label: kind, attributes: {} }, 'unknown kind');
    }
  }
}

/** Drops whole attachments, the least important first, until the others fit. */
export function enforceBudget(
  attachments: readonly MaterializedAttachment[],
  { totalCharCap = DEFAULT_TOTAL_CAP }: BudgetOptions = {},
): BudgetResult {
  let totalChars = attachments.reduce((sum, { charCount }) => sum + charCount, 0);
  const dropped = new Set<MaterializedAttachment>();
  const byDropOrder = attachments.toSorted(
    (a, b) => dropRank(a.kind) - dropRank(b.kind) || b.charCount - a.charCount,
  );
  for (const attachment of byDropOrder) {
    if (totalChars <= totalCharCap) break;
    dropped.add(attachment);
    totalChars -= attachment.charCount;
  }
  return {
    kept: attachments.filter((attachment) => !dropped.has(attachment)),
    dropped: [...dropped],
    warnings: [...dropped].map(
      ({ kind, label, charCount }) => `Dropped @${kind}:${label} to fit context (${charCount} chars).`,
    ),
    totalChars,
  };
}

type RefOf<Kind extends AttachmentKind> = Extract<AttachmentRef, { kind: Kind }>;

/** Reads one attachment with the host's tools. `cap` limits the length of its text. */
interface Reader {
  id: string;
  cap: number;
  read(toolName: string, input?: Record<string, unknown>): Promise<ToolOutcome>;
}

interface BlockHeader {
  id: string;
  kind: AttachmentKind;
  label: string;
  /** Written into the opening marker in this order. */
  attributes: Record<string, string | number>;
}

async function materializeFile({ kind, path, range }: RefOf<'file'>, { id, cap, read }: Reader) {
  const attributes = { path, ...(range && linesOf(range)) };
  const outcome = await read('workspace_read_file', attributes);
  return renderFromOutcome({ id, kind, label: path, attributes }, outcome, cap);
}

async function materializeEditor({ kind, path }: RefOf<'editor'>, { id, cap, read }: Reader) {
  const outcome = await read('workspace_read_file', { path });
  return renderFromOutcome({ id, kind, label: path, attributes: { path } }, outcome, cap);
}

async function materializeSelection(ref: RefOf<'selection'>, { id, cap, read }: Reader) {
  const { kind, path } = ref;
  const attributes = { path, ...linesOf(ref.range) };
  const outcome = await read('workspace_read_file', attributes);
  const header = { id, kind, label: path, attributes };
  if (outcome.failed) return renderFromOutcome(header, outcome, cap);

  const text = extractText(outcome);
  const contentHash = djb2(text);
  const drifted = ref.contentHash !== undefined && ref.contentHash !== contentHash;
  return { ...renderBlock(header, text, cap, drifted ? DRIFT_NOTE : ''), contentHash, drifted };
}

/** Lists the whole workspace, because `workspace_list_files` can't list a single folder. */
async function materializeFolder({ kind, path, depth }: RefOf<'folder'>, { id, cap, read }: Reader) {
  const attributes = { path, ...(depth !== undefined && { depth }) };
  return renderFromOutcome({ id, kind, label: path, attributes }, await read('workspace_list_files'), cap);
}

async function materializeSymbol(ref: RefOf<'symbol'>, { id, cap, read }: Reader) {
  const { kind, name, preferredPath } = ref;
  const attributes = { name, ...(preferredPath !== undefined && { preferredPath }) };
  const outcome = await read('symbol_resolve', attributes);
  return renderFromOutcome({ id, kind, label: name, attributes }, outcome, cap);
}

function materializeDocs({ kind, url }: RefOf<'docs'>, { id }: Reader) {
  return renderBlock({ id, kind, label: url, attributes: { url } }, DOCS_BODY);
}

async function materializeGit({ kind, mode }: RefOf<'git'>, { id, cap, read }: Reader) {
  const staged = mode === 'staged';
  const outcome = await read(staged ? 'git_diff_staged' : 'git_diff');
  const label = staged ? 'staged' : 'diff';
  return renderFromOutcome({ id, kind, label, attributes: { mode } }, outcome, cap);
}

/** Copies only the two members that the tool's schema allows. The stored range may hold others. */
function linesOf({ startLine, endLine }: LineRange): LineRange {
  return { startLine, endLine };
}

function renderFromOutcome(header: BlockHeader, outcome: ToolOutcome, cap: number): MaterializedAttachment {
  if (!outcome.failed) return renderBlock(header, extractText(outcome), cap);
  const error = outcome.content.find((item) => item.type === 'error');
  return renderRefusal(header, error?.message ?? 'tool failed');
}

function renderRefusal(header: BlockHeader, reason: string): MaterializedAttachment {
  return { ...renderBlock(header, `Attachment refused: ${reason}`), failed: true };
}

function extractText({ content }: ToolOutcome): string {
  return content
    .flatMap((item) => {
      if (item.type === 'text') return [item.text];
      return item.type === 'json' ? [jsonTextOf(item.data) ?? String(item.data)] : [];
    })
    .join('\n');
}

function renderBlock(
  { id, kind, label, attributes }: BlockHeader,
  body: string,
  cap = Number.POSITIVE_INFINITY,
  note = '',
): MaterializedAttachment {
  const truncated = body.length > cap;
  const shown = truncated ? cutText(body, cap) + TRUNCATED_MARKER : body;
  const opening = Object.entries({ id, kind, ...attributes })
    .map(([key, value]) => `${key}="${escapeAttribute(String(value))}"`)
    .join(' ');
  const block = `<<attachment ${opening}>>\n${shown}${note}\n<<end attachment id="${id}">>`;
  return { id, kind, label, block, charCount: block.length, truncated, failed: false };
}

function escapeAttribute(value: string): string {
  return value.replaceAll('&', '&amp;').replaceAll('"', '&quot;');
}

/** Attachments with the lowest rank are dropped first, unknown kinds last. */
function dropRank(kind: AttachmentKind): number {
  return KEEP_PRIORITY.length - 1 - KEEP_PRIORITY.indexOf(kind);
}
