import type { HydratedToolCall } from '@zolt/agent-runtime/protocol';

/** One row for a run of finished calls of the same tool. */
export interface FoldedToolRow {
  name: string;
  count: number;
  status: HydratedToolCall['status'];
  /** Of the first call. */
  toolUseId: string;
}

export function foldToolTrace(calls: readonly HydratedToolCall[]): FoldedToolRow[] {
  const rows: FoldedToolRow[] = [];
  for (const { name, status, toolUseId } of calls) {
    const previous = rows.at(-1);
    if (status === 'ok' && previous?.status === 'ok' && previous.name === name) previous.count++;
    else rows.push({ name, count: 1, status, toolUseId });
  }
  return rows;
}
