import type { TokenCounts } from '@zolt/agent-protocol/cloud-stream';
import type { ContentBlock, ConversationMessage, ToolContentItem } from '@zolt/agent-protocol/conversation';
import { abortError } from '@zolt/agent-protocol/errors';
import { cutText } from '@zolt/agent-protocol/whole-characters';
import { createAnswerLimits } from '../answer-limits';
import type { ModelProvider } from '../engine-types';
import { jsonTextOf } from '../json-text';
import { TODO_WRITE_TOOL_NAME, type TodoItem } from '../tools/todo-write';

export { extractLatestTodos as extractTodosFromConversation } from '../tools/todo-write';

export interface CompactionInput {
  /** The messages to summarise, oldest first. */
  head: readonly ConversationMessage[];
  todos?: readonly TodoItem[];
  provider: ModelProvider;
  model: string;
  signal: AbortSignal;
  toolResultCharCap?: number;
  systemPromptOverride?: string;
  /** Called for the last part of the summary's message id, then for the id of the to-do call. */
  idFactory?: () => string;
}

/** The messages that replace `head`, and some figures. */
export interface CompactionResult {
  carryOver: ConversationMessage;
  /** The active to-do list as a call of `todo_write`, because the app reads the list from the latest such call. */
  todosCarryOver?: ConversationMessage;
  inputChars: number;
  outputChars: number;
  /** The last usage that the provider reported. */
  usage?: TokenCounts;
}

export const CARRY_OVER_HEADER = '## Compacted carry-over\n\n';

const CARRY_OVER_ID = 'msg_carryover_';
const DEFAULT_TOOL_RESULT_CAP = 4_000;
const TRUNCATED_MARKER = ' […truncated]';
/** A stored conversation may hold other roles, from a newer version of the app. */
const KNOWN_ROLES: ReadonlySet<string> = new Set(['user', 'assistant', 'tool_result']);

/** Whether a message was created to replace older ones. */
export function isCarryOver({ messageId }: { messageId?: unknown }): boolean {
  return typeof messageId === 'string' && messageId.startsWith(CARRY_OVER_ID);
}

/** Estimates the length of a conversation in UTF-16 code units, without its images. */
export function estimateConversationChars(messages: readonly ConversationMessage[]): number {
  return messages.reduce((sum, message) => sum + sizeOfMessage(message), 0);
}

export function sizeOfMessage(message: ConversationMessage): number {
  if (!KNOWN_ROLES.has(message.role)) return 0;
  return message.content.reduce((sum, block) => sum + sizeOfBlock(block), 0);
}

/** Renders messages as a plain-text transcript. Shortens only tool results. */
export function renderHeadTranscript(
  head: readonly ConversationMessage[],
  toolResultCharCap = DEFAULT_TOOL_RESULT_CAP,
): string {
  return head.flatMap((message) => renderMessage(message, toolResultCharCap)).join('\n');
}

export function buildCompactionSystemPrompt(todos: readonly TodoItem[] = []): string {
  const sections = SUMMARY_SECTIONS.flatMap(({ heading, points }) => [
    heading,
    ...points.map((point) => `   - ${point}`),
    '',
  ]);
  const lines = [TASK, '', FORM, '', ...sections, HONESTY];
  if (todos.length > 0) lines.push('', ...todoCarryOverLines(todos));
  return lines.join('\n');
}

/**
 * Asks the model to summarise `head`. Throws on any failure and changes no conversation, so that the caller replaces
 * messages only with a finished summary.
 */
export async function compactConversation(input: CompactionInput): Promise<CompactionResult> {
  const { todos = [], idFactory } = input;
  const transcript = renderHeadTranscript(input.head, input.toolResultCharCap);
  const { summary, usage } = await readSummary(input, transcript);
  if (!summary.trim())
    throw new Error('Compaction call returned no text content; conversation left untouched.');

  const carryOver: ConversationMessage = {
    role: 'user',
    messageId: `${CARRY_OVER_ID}${idFactory?.() ?? timedSuffix()}`,
    content: [{ type: 'text', text: CARRY_OVER_HEADER + summary }],
  };
  return {
    carryOver,
    ...(todos.length > 0 && {
      todosCarryOver: carryOverTodos(todos, idFactory?.() ?? `compaction_todo_${timedSuffix()}`),
    }),
    inputChars: transcript.length,
    outputChars: summary.length,
    ...(usage && { usage }),
  };
}

const TASK =
  'You are compacting a long agent conversation so that a fresh context can continue the same work. ' +
  'Write a continuation summary that lets the work resume efficiently, without asking the user again. ' +
  'The newest messages are kept as they are and follow your summary, so a step that looks unfinished may be done.';

const FORM =
  'Wrap the whole summary in <summary></summary> tags and use the five-section structure below exactly. ' +
  'Be concise but complete, and lean towards including whatever prevents duplicate work or a repeat of past errors.';

const HONESTY = 'Do not invent details. Where a fact is missing, write "unknown" instead of guessing.';

const SUMMARY_SECTIONS = [
  {
    heading: '1. Task Overview',
    points: [
      "The user's core request and the success criteria",
      'Clarifications and constraints the user gave',
      'Security or safety constraints the user stated, reproduced verbatim, character for character, so that they still apply after compaction',
    ],
  },
  {
    heading: '2. Current State',
    points: [
      'What has been done so far',
      'Files created, changed or analysed, as workspace-relative paths',
      'Key outputs and artefacts',
    ],
  },
  {
    heading: '3. Important Discoveries',
    points: [
      'Technical constraints that came to light',
      'Decisions made, with their reasons',
      'Errors met and how they were resolved',
      'Approaches that failed and why, so that they are not tried again',
    ],
  },
  {
    heading: '4. Next Steps',
    points: [
      'The specific actions that finish the task',
      'Blockers and open questions',
      'The order of priority when several steps remain',
    ],
  },
  {
    heading: '5. Context to Preserve',
    points: [
      'User preferences and style requirements',
      'Domain details that the code does not make evident',
      'Promises made to the user',
      'The active to-do list: every todo_write item verbatim, with its status',
    ],
  },
];

function todoCarryOverLines(todos: readonly TodoItem[]): string[] {
  const items = todos.map(({ content, status, activeForm }) => ({ content, status, activeForm }));
  return [
    'TODO CARRY-OVER:',
    "The user's active to-do list immediately before compaction was as follows.",
    '',
    '<json>',
    JSON.stringify(items, null, 2),
    '</json>',
    '',
    'Reproduce that JSON block verbatim in section 5 ("Context to Preserve") under the subheading ' +
      '"## Active todos". Do not rephrase items, change statuses, or add or remove items: the to-do panel ' +
      'of the next context is rebuilt from it.',
  ];
}

async function readSummary(
  { todos, provider, model, signal, systemPromptOverride }: CompactionInput,
  transcript: string,
): Promise<{ summary: string; usage?: TokenCounts }> {
  const text = [
    'Below is the conversation history to compact, rendered as a chronological transcript.',
    'Produce the structured continuation summary as instructed.',
    '',
    transcript,
  ].join('\n');
  const stream = provider.streamTurn(
    {
      model,
      systemPrompt: systemPromptOverride ?? buildCompactionSystemPrompt(todos),
      messages: [{ role: 'user', content: [{ type: 'text', text }] }],
      tools: [],
    },
    signal,
  );

  const checkLimits = createAnswerLimits();
  let summary = '';
  let usage: TokenCounts | undefined;
  let stopped = false;
  for await (const event of stream) {
    throwIfAborted(signal);
    const violation = checkLimits(event);
    if (violation) throw new Error(violation);
    if (event.type === 'assistant_text_delta') summary += event.text;
    if (event.type === 'usage') {
      const { type: _, ...counts } = event;
      usage = counts;
    }
    if (event.type === 'stop') {
      if (event.reason === 'error') throw new Error(event.message ?? 'provider_error');
      stopped = true;
      break;
    }
  }
  throwIfAborted(signal); // after an abort, a provider may end its stream without an error
  // A half-written summary must never take the place of the conversation.
  if (!stopped) throw new Error('The summary broke off.');
  return { summary, ...(usage && { usage }) };
}

function throwIfAborted(signal: AbortSignal): void {
  if (signal.aborted) throw abortError('Compaction aborted');
}

function carryOverTodos(todos: readonly TodoItem[], toolUseId: string): ConversationMessage {
  return {
    role: 'assistant',
    messageId: `${CARRY_OVER_ID}todos_${toolUseId}`,
    content: [{ type: 'tool_use', toolUseId, name: TODO_WRITE_TOOL_NAME, input: { todos } }],
  };
}

function timedSuffix(): string {
  return `${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 8)}`;
}

function sizeOfBlock(block: ContentBlock): number {
  switch (block.type) {
    case 'text':
      return block.text.length;
    case 'attachment':
      return sizeOfJson(block.ref);
    case 'tool_use':
      return block.name.length + sizeOfJson(block.input);
    case 'json':
      return sizeOfJson(block.data);
    case 'error':
      return block.message.length;
    default:
      return 0; // an image, or a type from a newer version of the app
  }
}

function sizeOfJson(value: unknown): number {
  return jsonTextOf(value ?? null)?.length ?? 0;
}

function renderMessage(message: ConversationMessage, toolResultCharCap: number): string[] {
  switch (message.role) {
    case 'user':
      return message.content.flatMap((block) => {
        if (block.type === 'text') return [`[user] ${block.text}`];
        return block.type === 'attachment' ? [`[user attachment] ${jsonTextOf(block.ref)}`] : [];
      });
    case 'assistant':
      return message.content.flatMap((block) => {
        if (block.type === 'text') return [`[assistant text] ${block.text}`];
        return block.type === 'tool_use'
          ? [`[assistant tool_use] ${block.name}(${indentedJson(block.input)})`]
          : [];
      });
    case 'tool_result':
      return message.content.flatMap((item) => {
        const body = renderToolResult(item);
        if (body === undefined) return [];
        const shown =
          body.length > toolResultCharCap ? cutText(body, toolResultCharCap) + TRUNCATED_MARKER : body;
        return [`[tool_result toolUseId=${message.toolUseId}] ${shown}`];
      });
    default:
      return [];
  }
}

/** Returns undefined for a type from a newer version of the app. */
function renderToolResult(item: ToolContentItem): string | undefined {
  switch (item.type) {
    case 'text':
      return item.text;
    case 'error':
      return item.message;
    case 'json':
      return indentedJson(item.data);
    case 'image':
      return `[image ${item.mediaType}, ${item.data.length} base64 bytes]`;
    default:
      return undefined;
  }
}

function indentedJson(value: unknown): string {
  return jsonTextOf(value, 2) ?? '[unserializable]';
}
