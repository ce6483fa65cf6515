import type { HydratedToolCall } from '@zolt/agent-runtime/protocol/chat';

/** One row for a run of finished calls of the same tool. */
export interface FoldedToolRow {
  name: string;
  status: HydratedToolCall['status'];
  /** Of every call. */
  toolUseIds: string[];
}

export function foldToolTrace(calls: readonly HydratedToolCall[]): FoldedToolRow[] {
  const rows: FoldedToolRow[] = [];
  for (const { name, status, toolUseId } of calls) {
    const previous = rows.at(-1);
    if (status === 'ok' && previous?.status === 'ok' && previous.name === name) {
      previous.toolUseIds.push(toolUseId);
    } else {
      rows.push({ name, status, toolUseIds: [toolUseId] });
    }
  }
  return rows;
}
