import type { HydratedToolCall } from '@zolt/agent-runtime/protocol/chat';

/** A row for one call, or for successive finished calls of the same tool. */
export interface FoldedToolRow {
  name: string;
  status: HydratedToolCall['status'];
  failure?: string;
  toolUseIds: string[];
}

export function foldToolTrace(calls: readonly HydratedToolCall[]): FoldedToolRow[] {
  const rows: FoldedToolRow[] = [];
  for (const { toolUseId, ...call } of calls) {
    const previous = rows.at(-1);
    if (previous?.name === call.name && isDone(previous) && isDone(call)) previous.toolUseIds.push(toolUseId);
    else rows.push({ ...call, toolUseIds: [toolUseId] });
  }
  return rows;
}

const isDone = ({ status, failure }: Pick<HydratedToolCall, 'status' | 'failure'>) =>
  status === 'ok' && failure === undefined;
