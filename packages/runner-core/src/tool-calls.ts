import type { TextBlock, ToolContentItem, ToolUseBlock } from '@zolt/agent-protocol/conversation';
import type { ToolDefinition } from '@zolt/agent-protocol/tools';
import { cutText } from '@zolt/agent-protocol/whole-characters';
import type { ToolOutcome } from './engine-types';
import { MAX_HELPERS_IN_TURN } from './helper-queue';
import { jsonTextOf } from './json-text';
import type { RepairPolicy } from './repair-policy';
import { type Attempt, attempt, CANCELLED, type TurnEnd, type TurnRun } from './turn-run';

const PREVIEW_MAX_CHARS = 2_000;
const DENIED_BY_USER = 'User denied tool execution.';
const BLOCKED_BY_HOOK = 'Blocked by PreToolUse hook.';
const NO_MORE_HELPERS = `One turn has at most ${MAX_HELPERS_IN_TURN} sub-agents. Do the rest yourself.`;

/** Handles the tool calls of one reply in order. Returns undefined if the turn goes on, or else how it ended. */
export async function runToolCalls(
  run: TurnRun,
  calls: ToolUseBlock[],
  repairPolicy: RepairPolicy,
): Promise<TurnEnd | undefined> {
  let prefetched: ReadonlyMap<ToolUseBlock, PendingOutcome> = new Map();
  for (const [index, call] of calls.entries()) {
    if (!prefetched.has(call)) prefetched = prefetchParallelSafeCalls(run, calls.slice(index));
    const end = await runToolCall(run, call, prefetched.get(call), repairPolicy);
    if (end) return end;
  }
  return undefined;
}

/** Whether a call changes nothing and needs no approval, so that it can run in parallel with others. */
export function isParallelSafeToolCall(definition: ToolDefinition, input: unknown): boolean {
  if (definition.sideEffect !== 'none' || definition.approvalPolicy !== 'auto') return false;
  if (definition.name !== 'agent') return true;
  return (input as { subagent_type?: unknown } | null | undefined)?.subagent_type === 'explore';
}

/** Returns a short preview of a tool result, taken from its first item. */
export function previewToolResultContent(content: readonly ToolContentItem[]): string {
  const [first] = content;
  switch (first?.type) {
    case 'text':
      return cutText(first.text, PREVIEW_MAX_CHARS);
    case 'error':
      return cutText(first.message, PREVIEW_MAX_CHARS);
    case 'json':
      return cutText(jsonTextOf(first.data) ?? '', PREVIEW_MAX_CHARS);
    default:
      return '';
  }
}

type PendingOutcome = Promise<Attempt<ToolOutcome>>;

/** These tools change no files themselves, but the page may react by making its server write a file. */
const PAGE_ACTIONS: ReadonlySet<string> = new Set(['preview_click', 'preview_type']);

/**
 * Starts the calls before the first change in parallel. Later calls must wait, so that they see the effect of the
 * change.
 */
function prefetchParallelSafeCalls(run: TurnRun, calls: ToolUseBlock[]): Map<ToolUseBlock, PendingOutcome> {
  if (run.options.onPreToolUse) return new Map(); // a hook may still change or block any of the calls
  const change = calls.findIndex((call) => {
    const definition = definitionFor(run, call);
    if (typeof definition === 'string' || PAGE_ACTIONS.has(call.name)) return true;
    return !isParallelSafeToolCall(definition, call.input);
  });
  const safe = change === -1 ? calls : calls.slice(0, change);
  return new Map(safe.length < 2 ? [] : safe.map((call) => [call, execute(run, call, call.input)]));
}

async function runToolCall(
  run: TurnRun,
  call: ToolUseBlock,
  prefetched: PendingOutcome | undefined,
  repairPolicy: RepairPolicy,
): Promise<TurnEnd | undefined> {
  const { options } = run;
  const { toolUseId, name: toolName } = call;
  if (options.signal.aborted) return CANCELLED;

  const definition = definitionFor(run, call);
  if (typeof definition === 'string') {
    await appendResult(run, toolUseId, [{ type: 'error', message: definition }]);
    run.emit({ type: 'tool_call_resolved', toolUseId, toolName, status: 'error' });
    return undefined;
  }
  const deny = async (content: ToolContentItem[]) => {
    await appendResult(run, toolUseId, content);
    run.emit({
      type: 'tool_call_resolved',
      toolUseId,
      toolName,
      status: 'denied',
      resultPreview: previewToolResultContent(content),
    });
  };

  const before = await attempt(async () => options.onPreToolUse?.(toolName, call.input));
  if (before.status === 'aborted') return CANCELLED;
  const hook = before.status === 'ok' ? before.value : undefined;
  const input = hook?.updatedInput !== undefined ? hook.updatedInput : call.input;
  if (hook?.blocked) {
    const blocked = { type: 'error', message: hook.blockReason ?? BLOCKED_BY_HOOK } as const;
    await deny([blocked, ...contextItem(hook.additionalContext)]);
    return undefined;
  }

  const needsApproval = definition.approvalPolicy === 'approval_required';
  const refusal = needsApproval && (await options.toolHost.refuse?.({ toolUseId, name: toolName, input }));
  if (needsApproval && !refusal) {
    run.emit({ type: 'tool_call_awaiting_approval', toolUseId, toolName, input, definition });
    const asked = await attempt(() =>
      options.approvalGateway.requestApproval({ toolUseId, toolName, input, definition }, options.signal),
    );
    if (asked.status === 'aborted') return CANCELLED;
    const decision = asked.status === 'ok' ? asked.value : { approved: false, reason: asked.errorMessage };
    if (!decision.approved) {
      await deny([{ type: 'error', message: decision.reason || DENIED_BY_USER }]);
      return undefined;
    }
  }

  run.emit({ type: 'tool_call_started', toolUseId, toolName, input });
  const executed = refusal
    ? ({ status: 'ok', value: refusal } as const)
    : await (prefetched ?? execute(run, call, input));
  if (executed.status === 'aborted') return CANCELLED;
  const outcome: ToolOutcome =
    executed.status === 'ok'
      ? executed.value
      : { content: [{ type: 'error', message: executed.errorMessage }], failed: true };
  const resultPreview = previewToolResultContent(outcome.content);

  let contextAfter: string | undefined;
  if (!outcome.failed) {
    const after = await attempt(async () =>
      options.onPostToolUse?.(toolName, input, { failed: false, outputPreview: resultPreview }),
    );
    if (after.status === 'aborted') return CANCELLED;
    if (after.status === 'ok') contextAfter = after.value?.additionalContext;
  }

  await appendResult(run, toolUseId, [
    ...outcome.content,
    ...contextItem(hook?.additionalContext),
    ...contextItem(contextAfter),
  ]);
  const status = outcome.failed ? 'error' : 'ok';
  run.emit({ type: 'tool_call_resolved', toolUseId, toolName, status, resultPreview });

  const advice = repairPolicy.recordToolOutcome({ toolName, failed: outcome.failed });
  if (advice.action === 'continue') return undefined;
  await run.append({ role: 'assistant', content: [{ type: 'text', text: advice.message }] });
  return { stopReason: 'repair_cap' };
}

/** Returns the definition of the called tool, or an error message if there is no such tool. */
function definitionFor(run: TurnRun, { name }: ToolUseBlock): ToolDefinition | string {
  return run.toolsByName.get(name) ?? `Unknown tool: ${name}`;
}

async function execute(run: TurnRun, { toolUseId, name }: ToolUseBlock, input: unknown) {
  const { toolHost, signal } = run.options;
  const start = () => attempt(() => toolHost.execute({ toolUseId, name, input }, signal));
  if (name !== 'agent') return start();
  return run.helpers.run(start) ?? ({ status: 'failed', errorMessage: NO_MORE_HELPERS } as const);
}

async function appendResult(run: TurnRun, toolUseId: string, content: ToolContentItem[]): Promise<void> {
  await run.append({ role: 'tool_result', toolUseId, content });
}

function contextItem(text: string | undefined): TextBlock[] {
  return text ? [{ type: 'text', text }] : [];
}
