import { EDIT_TOOLS } from '@zolt/agent-protocol/tools/tool-rules';
import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import type { Translate } from '../../page';
import { createPart } from '../../widgets/dom';

export type ToolState = 'running' | 'ok' | 'error' | 'denied' | 'stopped';

/** A collapsible block with a turn's tool calls and reasoning, and a summary of them. */
export interface WorkGroup {
  readonly element: HTMLDetailsElement;
  readonly body: HTMLElement;
  readonly settled: boolean;
  readonly hasFailure: boolean;
  readonly size: number;
  /** Adds a tool row or a reasoning block. */
  adopt(child: HTMLElement): void;
  /** Adds a step to the summary, or replaces the step with the same key. */
  track(key: string, tool: string, state: ToolState, count?: number): void;
  markThought(): void;
  setLiveLabel(label: string): void;
  /** Updates the elapsed time in the summary of a running group. */
  refresh(): void;
  /** Ends the group. It expands if a step has failed, and collapses otherwise. */
  settle(): void;
  reveal(): void;
}

export interface WorkGroupOptions {
  t: Translate;
  /** Returns how long the turn has been running. Undefined for a restored group. */
  elapsed?: () => string;
  turnId?: string;
}

export interface WorkStep {
  tool: string;
  state: ToolState;
  count: number;
}

export interface WorkSummary {
  steps: Iterable<WorkStep>;
  settled: boolean;
  thought: boolean;
  liveLabel: string;
  elapsed: string;
}

const READ_TOOLS: ReadonlySet<string> = new Set([
  'workspace_read_file',
  'read_file',
  'workspace_list_files',
  'workspace_glob',
  'workspace_search',
]);

const RUN_TOOLS: ReadonlySet<string> = new Set(['terminal_run', 'terminal_output', 'terminal_kill']);

export function createWorkGroup({ t, elapsed, turnId }: WorkGroupOptions): WorkGroup {
  const steps = new Map<string, WorkStep>();
  let liveLabel = '';
  let settled = false;
  let thought = false;
  let frozenElapsed = '';

  const element = createPart('details', 'work-group');
  if (turnId !== undefined) element.dataset.turnId = turnId;
  const summary = createPart('summary', 'work-group-summary');
  const text = createPart('span', 'work-group-text');
  summary.append(createPart('span', 'state-glyph'), text);
  const body = createPart('div', 'work-group-body');
  element.append(summary, body);

  const hasState = (state: ToolState) => [...steps.values()].some((step) => step.state === state);

  function draw() {
    const endState = hasState('stopped') || hasState('denied') ? 'stopped' : 'ok';
    element.dataset.state = hasState('error') ? 'error' : settled ? endState : 'running';
    text.textContent = workSummaryText(t, {
      steps: steps.values(),
      settled,
      thought,
      liveLabel,
      elapsed: settled ? frozenElapsed : (elapsed?.() ?? ''),
    });
  }

  function refresh() {
    if (!settled) draw();
  }

  draw();
  return {
    element,
    body,
    get settled() {
      return settled;
    },
    get hasFailure() {
      return hasState('error');
    },
    get size() {
      return countWorkSteps(steps.values()).total;
    },
    adopt: (child) => body.append(child),
    track(key, tool, state, count = 1) {
      steps.set(key, { tool, state, count });
      draw();
      if (settled && hasState('error')) element.open = true;
    },
    markThought() {
      if (thought) return;
      thought = true;
      refresh();
    },
    setLiveLabel(label) {
      // Each piece of a streamed answer sets the same label again. Only a change has to update the page.
      if (label === liveLabel) return;
      liveLabel = label;
      refresh();
    },
    refresh,
    settle() {
      if (settled) return;
      for (const step of steps.values()) if (step.state === 'running') step.state = 'stopped';
      frozenElapsed = elapsed?.() ?? '';
      settled = true;
      draw();
      element.open = hasState('error');
    },
    reveal() {
      element.open = true;
    },
  };
}

export function workSummaryText(t: Translate, summary: WorkSummary): string {
  const { settled, thought, liveLabel, elapsed } = summary;
  if (!settled) {
    const doing = liveLabel === t('turn.working') ? '' : liveLabel; // would say "Working" twice
    return joinParts([t('stream.working'), doing, elapsed]);
  }

  const counts = countWorkSteps(summary.steps);
  const counted = (key: CatalogueKey, n: number) => (n > 0 ? t(key, { n }) : '');
  return joinParts([
    counted('stream.workCount', counts.total) || (thought ? t('stream.thought') : ''),
    counted('stream.failedCount', counts.failed),
    counted('stream.stoppedCount', counts.stopped),
    counted('stream.skippedCount', counts.skipped),
    counted('stream.readCount', counts.read),
    counted('stream.editedCount', counts.edited),
    counted('stream.ranCount', counts.ran),
    elapsed,
  ]);
}

/** Counts the steps for the summary. A failed command has still run, but a failed edit has changed nothing. */
export function countWorkSteps(steps: Iterable<WorkStep>) {
  const counts = { total: 0, failed: 0, stopped: 0, skipped: 0, read: 0, edited: 0, ran: 0 };
  for (const { tool, state, count } of steps) {
    const n = Math.max(1, count);
    counts.total += n;
    if (state === 'error') counts.failed += n;
    if (state === 'stopped' || state === 'running') counts.stopped += n;
    else if (state === 'denied') counts.skipped += n;
    else if (RUN_TOOLS.has(tool)) counts.ran += n;
    else if (state === 'ok' && READ_TOOLS.has(tool)) counts.read += n;
    else if (state === 'ok' && EDIT_TOOLS.has(tool)) counts.edited += n;
  }
  return counts;
}

const joinParts = (parts: string[]) => parts.filter((part) => part !== '').join(' · ');
