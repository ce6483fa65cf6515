import { createPart } from '../../dom';
import type { Page, PageModule } from '../../page';
import { friendlyToolName, toolArg, toolChangeBadge, toolDiffHtml, truncateTail } from './tool-texts';
import { createWorkGroup, type ToolState, type WorkGroup } from './work-group';

/** The rows of a turn's tool calls, gathered in one group per turn. */
export interface ToolRows {
  upsertToolCall(call: ToolCallView): void;
  ensureWorkGroup(): WorkGroup;
  settleWorkGroup(options?: { remember?: boolean }): void;
  /** The running group, if any. */
  readonly activeWorkGroup: WorkGroup | undefined;
  /** Marks the call's row as run without asking, now or once it is drawn; the reason is for the student. */
  markAutoApproved(toolUseId: string, reason: string): void;
  /** Draws restored rows: a group made meanwhile has no clock and no turn. */
  whileRestoring(draw: () => void): void;
}

export interface ToolCallView {
  toolUseId: string;
  toolName: string;
  state: ToolState;
  input?: unknown;
  note?: string;
  resultPreview?: string;
  count?: number;
}

interface ToolRow {
  el: HTMLElement;
  toolName: string;
  count: number;
  head: HTMLButtonElement;
  label: HTMLElement;
  meta: HTMLElement;
  body: HTMLElement;
  group: WorkGroup;
  /** The input last seen; the event that ends a call carries none. */
  input?: unknown;
  auto?: HTMLElement;
  errorLine?: HTMLElement;
}

const MAX_PREVIEW_CHARS = 1200;
const MAX_REASON_CHARS = 140;

/** The reasons that the main process writes into a denied tool's result. */
const DENY_REASON_KEYS: ReadonlyMap<string, string> = new Map([
  ['User denied tool execution.', 'stream.denyByStudent'],
  ['User denied in chat UI.', 'stream.denyByStudent'],
  ['Cancelled before approval was decided.', 'stream.denyCancelled'],
  ['A newer approval replaced this request.', 'stream.denyReplaced'],
  ['User signed out.', 'stream.denySignedOut'],
  ['Blocked by PreToolUse hook.', 'stream.denyBlockedByHook'],
]);

export function createToolRows(page: Page): PageModule<ToolRows> {
  const { t } = page;
  const toolRows = new Map<string, ToolRow>();
  const autoApprovedReasons = new Map<string, string>();
  let activeWorkGroup: WorkGroup | undefined;
  let workGroupTurnId: string | undefined;
  /** The group of a turn that has ended, for events that come late. */
  let lastWorkGroup: WorkGroup | undefined;
  let lastWorkGroupTurnId: string | undefined;
  let restoring = false;

  function ensureWorkGroup(): WorkGroup {
    const turnId = page.turn.currentTurnId;
    if (activeWorkGroup && workGroupTurnId === turnId) {
      const next = activeWorkGroup.element.nextElementSibling;
      // A group that the student has opened stays where it is being read.
      if (!activeWorkGroup.element.open && next && next !== page.composer.queuedBubble) {
        page.column.placeInColumn(activeWorkGroup.element);
      }
      return activeWorkGroup;
    }
    if (activeWorkGroup) settleWorkGroup();
    if (turnId !== undefined && lastWorkGroup && lastWorkGroupTurnId === turnId) return lastWorkGroup;

    const group = createWorkGroup({
      t,
      ...(!restoring && { elapsed: () => page.activity.elapsedText }),
      ...(!restoring && turnId !== undefined && { turnId }),
    });
    page.column.placeInColumn(group.element);
    group.setLiveLabel(page.activity.statusLabel);
    activeWorkGroup = group;
    workGroupTurnId = turnId;
    page.activity.setRevealable(true);
    return group;
  }

  function settleWorkGroup({ remember = false } = {}): void {
    for (const [toolUseId, row] of toolRows) {
      if (row.group !== activeWorkGroup || row.el.dataset.state !== 'running') continue;
      row.el.dataset.state = 'stopped';
      row.group.track(toolUseId, row.toolName, 'stopped', row.count);
      applyStepFailure(row, 'stopped');
    }
    activeWorkGroup?.settle();
    lastWorkGroup = remember ? activeWorkGroup : undefined;
    lastWorkGroupTurnId = remember ? workGroupTurnId : undefined;
    activeWorkGroup = undefined;
    workGroupTurnId = undefined;
    page.activity.setRevealable(false);
  }

  function upsertToolCall(call: ToolCallView): void {
    const { toolUseId, toolName, state, note, resultPreview, count = 1 } = call;
    if (toolName === 'todo_write') return; // the to-do panel shows it
    const row = toolRows.get(toolUseId) ?? addRow(toolUseId, toolName);
    if (call.input !== undefined) row.input = call.input;
    row.toolName = toolName;
    row.count = count;
    row.el.dataset.state = state;
    row.group.track(toolUseId, toolName, state, count);

    row.label.textContent = friendlyToolName(t, toolName);
    const argument = toolArg(t, toolName, row.input);
    if (argument) row.label.append(' ', createPart('span', 'tool-row-arg', argument));
    row.meta.textContent = note ?? toolChangeBadge(toolName, row.input);
    applyAutoMarker(row, toolUseId);
    applyStepFailure(row, state, resultPreview);
    fillBody(row, resultPreview);
    page.column.scrollToBottom();
  }

  function addRow(toolUseId: string, toolName: string): ToolRow {
    const group = ensureWorkGroup();
    const el = createPart('div', 'tool-row');
    const head = createPart('button', 'tool-row-head');
    head.type = 'button';
    head.disabled = true; // until there is something to expand
    const label = createPart('span', 'tool-row-label');
    const meta = createPart('span', 'tool-row-meta');
    head.append(createPart('span', 'state-glyph'), label, meta);
    const body = createPart('div', 'tool-row-body');
    body.hidden = true;
    el.append(head, body);
    head.addEventListener('click', () => {
      body.hidden = !body.hidden;
      head.ariaExpanded = String(!body.hidden);
    });
    group.adopt(el);
    const row: ToolRow = { el, toolName, count: 1, head, label, meta, body, group };
    toolRows.set(toolUseId, row);
    return row;
  }

  function applyAutoMarker(row: ToolRow, toolUseId: string): void {
    const reason = autoApprovedReasons.get(toolUseId);
    if (reason === undefined || row.auto) return;
    row.auto = createPart('span', 'tool-row-auto', t('stream.auto'));
    row.auto.title = reason;
    row.meta.before(row.auto);
  }

  function applyStepFailure(row: ToolRow, state: ToolState, preview?: string): void {
    const text = failureText(state, preview);
    if (text === undefined) {
      row.errorLine?.remove();
      delete row.errorLine;
      return;
    }
    if (!row.errorLine) {
      row.errorLine = createPart('div', 'tool-row-failure');
      row.head.after(row.errorLine);
    }
    row.errorLine.dataset.state = state;
    row.errorLine.textContent = text;
    row.errorLine.title = text;
  }

  function failureText(state: ToolState, preview = ''): string | undefined {
    const reason =
      preview
        .split(/\r?\n/)
        .find((line) => line.trim() !== '')
        ?.trim() ?? '';
    const shortReason = truncateTail(reason, MAX_REASON_CHARS);
    switch (state) {
      case 'stopped':
        return t('stream.stepStopped');
      case 'denied': {
        const key = reason ? DENY_REASON_KEYS.get(reason) : 'stream.denyByStudent';
        return t('stream.stepDenied', { reason: key ? t(key) : shortReason });
      }
      case 'error':
        return t('stream.stepFailed', { reason: shortReason || t('stream.stepFailedNoReason') });
      default:
        return undefined;
    }
  }

  /** The first thing worth showing stays: a change is told better by its lines than by its result. */
  function fillBody(row: ToolRow, resultPreview = ''): void {
    if (row.body.hasChildNodes()) return;
    const diff = toolDiffHtml(t, row.toolName, row.input);
    if (!diff && resultPreview.trim() === '') return;
    const content = createPart('pre', diff ? 'tool-diff' : 'tool-output');
    if (diff) content.innerHTML = diff;
    else content.textContent = resultPreview.slice(0, MAX_PREVIEW_CHARS);
    row.body.append(content);
    row.head.disabled = false;
    row.head.ariaExpanded = 'false';
  }

  return {
    verbs: {
      upsertToolCall,
      ensureWorkGroup,
      settleWorkGroup,
      get activeWorkGroup() {
        return activeWorkGroup;
      },
      markAutoApproved(toolUseId, reason) {
        autoApprovedReasons.set(toolUseId, reason);
        const row = toolRows.get(toolUseId);
        if (row) applyAutoMarker(row, toolUseId);
      },
      whileRestoring(draw) {
        restoring = true;
        try {
          draw();
        } finally {
          restoring = false;
        }
      },
    },
    turnEnded: () => toolRows.clear(), // their elements stay
    columnCleared() {
      toolRows.clear();
      autoApprovedReasons.clear();
      activeWorkGroup = undefined;
      workGroupTurnId = undefined;
      lastWorkGroup = undefined;
      lastWorkGroupTurnId = undefined;
    },
  };
}
