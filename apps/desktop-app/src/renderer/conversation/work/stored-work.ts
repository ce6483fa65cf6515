import type { HydratedToolCall } from '@zolt/agent-runtime/protocol/chat';
import type { Translate } from '../../page';
import { createToolRow, isDenial, type ToolRow } from './tool-row';
import { type FoldedToolRow, foldToolTrace } from './tool-trace-fold';
import { createWorkGroup, type ToolState, type WorkGroup } from './work-group';

/** Creates the work group of a stored message. Undefined if the message has no tool calls to show. */
export function createStoredWork(t: Translate, calls: readonly HydratedToolCall[]): HTMLElement | undefined {
  const group = createWorkGroup({ t });
  if (drawStoredCalls(t, group, calls, 'stopped').length === 0) return undefined;
  group.settle();
  return group.element;
}

/** Adds the calls to the group. Successive finished calls of the same tool share a row. */
export function drawStoredCalls(
  t: Translate,
  group: WorkGroup,
  calls: readonly HydratedToolCall[],
  unfinished: 'running' | 'stopped',
): (FoldedToolRow & { row: ToolRow; state: ToolState })[] {
  const shown = calls.filter(({ name }) => name !== 'todo_write');
  return foldToolTrace(shown).map((folded) => {
    const { name, status, failure, toolUseIds } = folded;
    const state = status === 'running' ? unfinished : endStateOf(failure);
    const count = toolUseIds.length;
    const row = createToolRow(t);
    row.show({
      toolName: name,
      state,
      ...(failure && { resultPreview: failure }),
      ...(count > 1 && { note: t('tool.repeatCount', { n: count }) }),
    });
    group.adopt(row.element);
    group.track(toolUseIds[0] ?? '', name, state, count);
    return { ...folded, row, state };
  });
}

function endStateOf(failure: string | undefined): ToolState {
  if (failure === undefined) return 'ok';
  if (failure === '') return 'stopped';
  return isDenial(failure) ? 'denied' : 'error';
}
