/*
 * Turns approval events from the main process into cards in the open conversation and sends the
 * user's decision back. A request becomes a card stored under its conversation and tool call. A
 * click locks the card's buttons and sends the decision, but the card leaves the map only when a
 * closing event arrives or the column is cleared. That map is the shared state: it stops duplicate
 * cards, tells whether an approval is awaited, and tells a late failure whether its card still
 * counts. The functions after the factory build the card's contents from the request alone.
 */
import { toolsThat } from '@zolt/agent-protocol/tools/tool-rules';
import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import type {
  ApprovalClosedPayload,
  ApprovalDiff,
  ApprovalRequestPayload,
  AutoApprovedPayload,
  SandboxSummary,
} from '@zolt/agent-runtime/protocol/cards';
import { describeInput, describeTool, summarizePatchOperations } from '../conversation/work/tool-texts';
import type { Needs, PageModule, Translate } from '../page';
import { createButton, createPart } from '../widgets/dom';
import { ignoreStrayClicks } from '../widgets/stray-clicks';
import { interactionKey, isOtherConversation, presentCard } from './interaction';

/** Shows a card for each tool call that needs approval, and marks calls that were approved automatically. */
export interface Approvals {
  /** Whether the open conversation has an approval card. */
  readonly isAwaited: boolean;
  renderApprovalCard(request: ApprovalRequestPayload): void;
}

/**
 * Each value also completes the translation key of its button, `approval.<choice>`, so a new
 * choice needs a catalogue text.
 */
type Choice = 'deny' | 'always' | 'allow';

const DENIED_IN_CHAT = 'User denied in chat UI.';
/** Unicode marks that change the direction of text. They could make a command look different from what runs. */
const DIRECTION_MARKS = /[\u061c\u200e\u200f\u202a-\u202e\u2066-\u2069]/g;
/**
 * Tools with effects outside this computer, such as publishing. Their cards don't promise that everything stays in the
 * project folder.
 */
const REMOTE_TOOLS = toolsThat(({ approval }) => approval === 'every_time');
/**
 * The keys double as row kinds and end up in the class name `diff-<kind>`.
 */
const DIFF_SIGNS = { add: '+', remove: '-', context: ' ', meta: ' ' };

/**
 * A reason that isn't listed here, or no reason at all, falls back to
 * `approvalSandbox.inactive.other`. The key type admits `undefined` so that an absent reason can
 * be looked up directly.
 */
const DETAIL_BY_REASON: ReadonlyMap<string | undefined, CatalogueKey> = new Map([
  ['unsupported_platform', 'approvalSandbox.inactive.platform'],
  ['needs_setup', 'approvalSandbox.inactive.needsSetup'],
]);

export function createApprovals(
  page: Needs<'activity' | 'announcer' | 'column' | 'composer' | 'conversation' | 'pane' | 'tools' | 'view'>,
): PageModule<Approvals> {
  const { zolt, t } = page;
  // Holds a card from its request until its closing event, so a card that is already decided still
  // counts as awaited for that time.
  const approvalCardsByKey = new Map<string, HTMLElement>();

  function renderApprovalCard(request: ApprovalRequestPayload): void {
    const key = interactionKey(request.conversationId, request.toolUseId);
    // A repeated request for the same tool call is dropped. Otherwise a card with a decision on
    // its way would get a twin with working buttons.
    if (isOtherConversation(page, request) || approvalCardsByKey.has(key)) return;
    const card = createPart('section', 'card approval-card');
    const actions = createPart('div', 'card-actions');
    const addButton = (choice: Choice, buttonClass = '') => {
      const onClick = () => void decide(request, card, choice);
      actions.append(createButton(`button ${buttonClass}`.trim(), t(`approval.${choice}`), onClick));
    };
    addButton('deny');
    const isUnconfined = request.sandbox?.active === false; // a command without a sandbox needs approval every time
    // Both conditions must hold before a lasting rule is offered. A request without a sandbox
    // summary passes the second one, because only an explicit `active: false` counts as
    // unconfined.
    if (request.rememberable && !isUnconfined) addButton('always');
    addButton('allow', 'primary');
    card.append(...describeRequest(t, request), actions);
    // Has to run after everything is appended, since it rewrites only the text that is in the card
    // at this moment, including the input and the diff.
    showDirectionMarks(card);
    ignoreStrayClicks(actions);

    // The card is in the map before the status refresh, so whatever reads `isAwaited` during the
    // refresh already counts it. `closeApprovalCard` deletes before refreshing for the same
    // reason.
    approvalCardsByKey.set(key, card);
    presentCard(page, card);
    page.activity.refreshTurnStatus();
  }

  /** Sends the decision. The card stays disabled until the main process closes the request. */
  async function decide(request: ApprovalRequestPayload, card: HTMLElement, choice: Choice): Promise<void> {
    const { conversationId, toolUseId, toolName, input, isShellTool = false } = request;
    const buttons = card.querySelectorAll('button');
    // Happens before the first `await`, so a second click can't send another decision while this
    // one is on its way.
    for (const button of buttons) button.disabled = true;
    page.composer.focus(); // disabling the focused button would lose the focus
    // The rule is awaited before the decision goes out, so the call is released only once storing
    // the rule has succeeded or failed.
    if (choice === 'always') {
      const rule = { action: 'allow', toolName, input, isShellTool } as const;
      await zolt.setPermissions(rule).catch(() => undefined); // if the rule can't be stored, this call may still run
    }
    try {
      // `always` and `allow` send the same approval; they differ only in the rule stored above. A
      // reason goes along only with a denial, as spreading `false` adds no property.
      await zolt.sendApprovalDecision({
        conversationId,
        toolUseId,
        approved: choice !== 'deny',
        ...(choice === 'deny' && { reason: DENIED_IN_CHAT }),
      });
      page.column.scrollToNextStep();
    } catch (error) {
      // Reports the failure only while this very card is registered. If the request was closed or
      // the column cleared in the meantime, the key is gone or leads to a newer card, and there is
      // nothing left to unlock.
      if (approvalCardsByKey.get(interactionKey(conversationId, toolUseId)) !== card) return;
      for (const button of buttons) button.disabled = false;
      page.column.appendFailure(error);
    }
  }

  function closeApprovalCard({ conversationId, toolUseId }: ApprovalClosedPayload): void {
    const key = interactionKey(conversationId, toolUseId);
    // A closing event without a card, for example from another conversation, removes nothing and
    // just refreshes the status.
    approvalCardsByKey.get(key)?.remove();
    approvalCardsByKey.delete(key);
    page.activity.refreshTurnStatus();
  }

  function renderAutoApprovedNotice(notice: AutoApprovedPayload): void {
    if (isOtherConversation(page, notice)) return;
    const { toolUseId, toolName, input, allowedBy } = notice;
    const why = t(allowedBy === 'mission' ? 'approval.byMission' : 'approval.byProject');
    const parts = [t('approval.auto'), describeTool(t, toolName), describeInput(t, toolName, input), why];
    // Empty parts are dropped before joining, so a tool without an input description gives three
    // parts and no doubled separator.
    page.tools.markAutoApproved(toolUseId, parts.filter(Boolean).join(' · '));
  }

  return {
    verbs: {
      // A getter, because a plain property would keep the value from creation time, when the map
      // was still empty.
      get isAwaited() {
        return approvalCardsByKey.size > 0;
      },
      renderApprovalCard,
    },
    start() {
      const { dispatchUiEvent } = page.view;
      zolt.onApprovalRequest((request) => dispatchUiEvent(() => renderApprovalCard(request)));
      zolt.onApprovalClosed((closed) => dispatchUiEvent(() => closeApprovalCard(closed)));
      zolt.onAutoApproved((notice) => dispatchUiEvent(() => renderAutoApprovedNotice(notice)));
    },
    columnCleared: () => approvalCardsByKey.clear(),
  };
}

function describeRequest(
  t: Translate,
  { toolName, input, sandbox, diff, replacesFile }: ApprovalRequestPayload,
): HTMLElement[] {
  const summary = describeInput(t, toolName, input);
  // A diff takes the place of the raw input, so the two never appear together.
  const details = diff ? '' : inputText(t, toolName, input);
  const isLocal = !REMOTE_TOOLS.has(toolName);
  const question = createPart('div', 'card-question');
  question.role = 'alert'; // the turn waits, so screen readers announce the question at once
  // The sandbox note is left out only when a remote tool has an active sandbox. An inactive
  // sandbox is mentioned for local and remote tools alike.
  question.append(
    createPart('h3', 'card-title', describeTool(t, toolName)),
    ...(toolName === 'platform_deploy' ? [createPart('p', 'card-effect', t('project.publishTitle'))] : []),
    ...(replacesFile ? [createPart('p', 'card-effect', t('approvalTool.replacesFile'))] : []),
    ...(summary ? [createPart('p', 'card-summary', summary)] : []),
    ...(sandbox && (isLocal || !sandbox.active) ? [renderSandboxNote(t, sandbox)] : []),
  );
  return [
    question,
    ...(diff ? [renderApprovalDiff(t, diff)] : []),
    ...(details ? [createPart('pre', 'card-input', details)] : []),
  ];
}

function showDirectionMarks(card: HTMLElement): void {
  const texts = document.createTreeWalker(card, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    text.data = text.data.replace(
      DIRECTION_MARKS,
      (mark) => `\\u${mark.charCodeAt(0).toString(16).padStart(4, '0')}`,
    );
  }
}

/**
 * Returns the text for the card's input block; an empty string means no block. `JSON.stringify`
 * gives `undefined` for an undefined input, hence the fallback.
 */
function inputText(t: Translate, toolName: string, input: unknown): string {
  if (toolName === 'workspace_apply_patch') return summarizePatchOperations(t, input);
  if (toolName === 'platform_deploy' || toolName === 'platform_connect') return '';
  return JSON.stringify(input, null, 2) ?? '';
}

function renderSandboxNote(t: Translate, sandbox: SandboxSummary): HTMLElement {
  const note = createPart('p', 'sandbox-note');
  note.dataset.tone = sandbox.active ? 'active' : 'inactive';
  const detail = sandbox.active
    ? 'approvalSandbox.active.reads'
    : (DETAIL_BY_REASON.get(sandbox.reason) ?? 'approvalSandbox.inactive.other');
  const headline = t(sandbox.active ? 'approvalSandbox.active' : 'approvalSandbox.inactive');
  note.append(headline, createPart('span', 'sandbox-detail', t(detail)));
  return note;
}

function renderApprovalDiff(
  t: Translate,
  { path, lines, added, removed, hiddenLines }: ApprovalDiff,
): HTMLElement {
  const counts = createPart('span', 'card-diff-counts');
  if (added > 0) counts.append(createPart('span', 'diff-add', `+${added}`));
  // The space is added only after an added count: 3 added and 2 removed read "+3 -2", while 2
  // removed alone read "-2". Zero counts are left out.
  if (removed > 0) counts.append(added > 0 ? ' ' : '', createPart('span', 'diff-remove', `-${removed}`));
  const head = createPart('div', 'card-diff-head');
  head.append(createPart('span', 'card-diff-path', path), counts);

  const rows = createPart('div', 'card-diff-rows');
  const addRow = (kind: keyof typeof DIFF_SIGNS, text: string) => {
    const row = createPart('div', `card-diff-row diff-${kind}`);
    row.append(
      createPart('span', 'card-diff-sign', DIFF_SIGNS[kind]),
      createPart('span', 'card-diff-text', text),
    );
    rows.append(row);
  };
  for (const { kind, text, note } of lines) {
    // A line with a note shows a translated sentence chosen by `note.says`, with the note's fields
    // as its values, and its own text is ignored.
    addRow(kind, note ? t(`approvalDiff.${note.says}`, { ...note }) : text);
  }
  // Hidden lines aren't in `lines`; the last row only gives their number.
  if (hiddenLines > 0) addRow('meta', t('approvalDiff.more', { count: hiddenLines }));

  const block = createPart('div', 'card-diff');
  block.append(head, rows);
  return block;
}
