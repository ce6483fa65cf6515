import type { HydratedToolCall } from '@zolt/agent-runtime/protocol/chat';
import type { Needs, PageModule } from '../../page';
import { drawStoredCalls } from './stored-work';
import { createToolRow, type ShownCall, type ToolRow } from './tool-row';
import { createWorkGroup, type ToolState, type WorkGroup } from './work-group';

/** Shows a turn's tool calls as rows of one work group. */
export interface ToolRows {
  upsertToolCall(call: ToolCallView): void;
  /**
   * Renders the calls of a turn that was running when the page was loaded. Later events find these calls by their ids.
   */
  restoreToolCalls(calls: readonly HydratedToolCall[]): void;
  ensureWorkGroup(): WorkGroup;
  settleWorkGroup(options?: { remember?: boolean }): void;
  readonly activeWorkGroup: WorkGroup | undefined;
  /** Marks the call's row as approved automatically, with the reason as a tooltip. The row may also appear later. */
  markAutoApproved(toolUseId: string, reason: string): void;
}

export interface ToolCallView extends ShownCall {
  toolUseId: string;
}

/** Without a `state`, the row stands for several finished calls and no longer changes. */
interface KnownCall {
  row: ToolRow;
  group: WorkGroup;
  toolName: string;
  state?: ToolState;
}

export function createToolRows(page: Needs<'activity' | 'column' | 'queue' | 'turn'>): PageModule<ToolRows> {
  const { t } = page;
  const calls = new Map<string, KnownCall>();
  const autoApprovedReasons = new Map<string, string>();
  let activeWorkGroup: WorkGroup | undefined;
  let workGroupTurnId: string | undefined;
  /** The group of the last turn, for events that arrive after its end. */
  let lastWorkGroup: WorkGroup | undefined;
  let lastWorkGroupTurnId: string | undefined;

  function ensureWorkGroup(): WorkGroup {
    const turnId = page.turn.currentTurnId;
    if (activeWorkGroup && workGroupTurnId === turnId) {
      const next = activeWorkGroup.element.nextElementSibling;
      // The group moves below new text, unless the student has expanded it to read.
      if (!activeWorkGroup.element.open && next && next !== page.queue.queuedBubble) {
        page.column.placeInColumn(activeWorkGroup.element);
      }
      return activeWorkGroup;
    }
    if (activeWorkGroup) settleWorkGroup(); // the group belongs to another turn
    if (turnId !== undefined && lastWorkGroup && lastWorkGroupTurnId === turnId) return lastWorkGroup;
    return openWorkGroup(
      createWorkGroup({
        t,
        elapsed: () => page.activity.elapsedText,
        ...(turnId !== undefined && { turnId }),
      }),
      turnId,
    );
  }

  function openWorkGroup(group: WorkGroup, turnId?: string): WorkGroup {
    if (activeWorkGroup) settleWorkGroup();
    page.column.placeInColumn(group.element);
    group.setLiveLabel(page.activity.statusLabel);
    activeWorkGroup = group;
    workGroupTurnId = turnId;
    page.activity.setRevealable(true);
    return group;
  }

  function settleWorkGroup({ remember = false } = {}): void {
    for (const [toolUseId, call] of calls) {
      if (call.group === activeWorkGroup && call.state === 'running') showCall(toolUseId, call, 'stopped');
    }
    activeWorkGroup?.settle();
    lastWorkGroup = remember ? activeWorkGroup : undefined;
    lastWorkGroupTurnId = remember ? workGroupTurnId : undefined;
    activeWorkGroup = undefined;
    workGroupTurnId = undefined;
    page.activity.setRevealable(false);
  }

  function upsertToolCall({ toolUseId, toolName, state, ...details }: ToolCallView): void {
    if (toolName === 'todo_write') return; // the to-do panel shows the list
    let call = calls.get(toolUseId);
    if (!call) {
      call = { row: createToolRow(t), group: ensureWorkGroup(), toolName, state };
      call.group.adopt(call.row.element);
      calls.set(toolUseId, call);
    }
    if (!call.state) return;
    call.toolName = toolName;
    showCall(toolUseId, call, state, details);
    const reason = autoApprovedReasons.get(toolUseId);
    if (reason !== undefined) call.row.markAutoApproved(reason);
    page.column.scrollToBottom();
  }

  function showCall(
    toolUseId: string,
    call: KnownCall,
    state: ToolState,
    details?: Partial<ShownCall>,
  ): void {
    call.state = state;
    call.row.show({ ...details, toolName: call.toolName, state });
    call.group.track(toolUseId, call.toolName, state);
  }

  function restoreToolCalls(stored: readonly HydratedToolCall[]): void {
    const group = createWorkGroup({ t });
    const drawn = drawStoredCalls(t, group, stored, 'running');
    if (drawn.length === 0) return;
    openWorkGroup(group);
    for (const { row, name, state, toolUseIds } of drawn) {
      const isOne = toolUseIds.length === 1;
      for (const id of toolUseIds) {
        calls.set(id, { row, group, toolName: name, ...(isOne && { state }) });
      }
    }
    if (!stored.some(({ status }) => status === 'running')) settleWorkGroup();
  }

  return {
    verbs: {
      upsertToolCall,
      restoreToolCalls,
      ensureWorkGroup,
      settleWorkGroup,
      get activeWorkGroup() {
        return activeWorkGroup;
      },
      markAutoApproved(toolUseId, reason) {
        autoApprovedReasons.set(toolUseId, reason);
        calls.get(toolUseId)?.row.markAutoApproved(reason);
      },
    },
    turnEnded: () => calls.clear(), // the rows stay on screen
    columnCleared() {
      calls.clear();
      autoApprovedReasons.clear();
      activeWorkGroup = undefined;
      workGroupTurnId = undefined;
      lastWorkGroup = undefined;
      lastWorkGroupTurnId = undefined;
    },
  };
}
