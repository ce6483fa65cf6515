import { cutText, shortenText } from '@zolt/agent-protocol/whole-characters';
import { type CatalogueKey, translate } from '@zolt/agent-runtime/i18n/catalog';
import type { Translate } from '../../page';
import { getLocale, type Locale } from '../../page-i18n';
import { createPart } from '../../widgets/dom';
import { friendlyToolName, toolArg, toolChangeBadge, toolDiffHtml } from './tool-texts';
import type { ToolState } from './work-group';

/** A row of a work group. It says what a tool did, and expands to show the change or the result. */
export interface ToolRow {
  readonly element: HTMLElement;
  show(call: ShownCall): void;
  markAutoApproved(reason: string): void;
}

/** The event that ends a call has no `input`. The row then keeps the earlier input. */
export interface ShownCall {
  toolName: string;
  state: ToolState;
  input?: unknown;
  note?: string;
  resultPreview?: string;
}

const MAX_PREVIEW_CHARS = 1200;
const MAX_REASON_CHARS = 140;
/** Matches quoted parts. They are mostly file names, which say nothing about the language of a message. */
const QUOTED = /(['"`]).*?\1/g;
/**
 * Matches messages for the agent: JSON, commands, names of tools and fields, error codes, and what to tell the user.
 */
const FOR_AGENT = /^[[{]|^\$ |\w_\w|\$[.:]|\bE[A-Z]{4,}\b|사용자에게/;

/** The reasons that the main process writes into a denied tool's result. */
const DENY_REASON_KEYS: ReadonlyMap<string, CatalogueKey> = new Map([
  ['User denied tool execution.', 'stream.denyByStudent'],
  ['User denied in chat UI.', 'stream.denyByStudent'],
  ['Cancelled before approval was decided.', 'stream.denyCancelled'],
  ['A newer approval replaced this request.', 'stream.denyReplaced'],
  ['User signed out.', 'stream.denySignedOut'],
  ['Conversation changed before approval was decided.', 'stream.denyLeft'],
  ['Conversation closed.', 'stream.denyClosed'],
  ['The app was closed.', 'stream.denyClosed'],
  ['Blocked by PreToolUse hook.', 'stream.denyBlockedByHook'],
  [translate('ko', 'office.approval.deniedFromWeb'), 'office.approval.deniedFromWeb'],
  [translate('en', 'office.approval.deniedFromWeb'), 'office.approval.deniedFromWeb'],
  [
    'Nothing was changed: somebody has written in one of these files since the patch was made. Read them again first.',
    'stream.denyChanged',
  ],
]);

/** Matches the result of a tool that refused to overwrite changes which the agent hasn't read. */
const UNREAD_FILE = /^'.+' is not as you last read it/;

export const isDenial = (reason: string) => DENY_REASON_KEYS.has(reason);

export function createToolRow(t: Translate): ToolRow {
  let input: unknown;
  let auto: HTMLElement | undefined;
  let errorLine: HTMLElement | undefined;

  const element = createPart('div', 'tool-row');
  const head = createPart('button', 'tool-row-head');
  head.type = 'button';
  head.disabled = true; // until there is something to expand
  const label = createPart('span', 'tool-row-label');
  const meta = createPart('span', 'tool-row-meta');
  head.append(createPart('span', 'state-glyph'), label, meta);
  const body = createPart('div', 'tool-row-body');
  body.hidden = true;
  element.append(head, body);
  head.addEventListener('click', () => {
    body.hidden = !body.hidden;
    head.ariaExpanded = String(!body.hidden);
  });

  function showFailure(state: ToolState, preview: string): void {
    const text = failureText(t, state, preview);
    if (text === undefined) {
      errorLine?.remove();
      errorLine = undefined;
      return;
    }
    errorLine ??= createPart('div', 'tool-row-failure');
    errorLine.dataset.state = state;
    errorLine.textContent = text;
    errorLine.title = text;
    head.after(errorLine);
  }

  /** Fills the expandable part once. Shows the diff if there is one, because it says more than the tool's result. */
  function fillBody(toolName: string, preview: string): void {
    if (body.hasChildNodes()) return;
    const diff = toolDiffHtml(t, toolName, input);
    if (!diff && preview.trim() === '') return;
    const content = createPart('pre', diff ? 'tool-diff' : 'tool-output');
    if (diff) content.innerHTML = diff;
    else content.textContent = cutText(preview, MAX_PREVIEW_CHARS);
    body.append(content);
    head.disabled = false;
    head.ariaExpanded = 'false';
  }

  return {
    element,
    show(call) {
      const { toolName, state, note, resultPreview = '' } = call;
      if (call.input !== undefined) input = call.input;
      element.dataset.state = state;
      label.textContent = friendlyToolName(t, toolName);
      const argument = toolArg(t, toolName, input);
      if (argument) label.append(' ', createPart('span', 'tool-row-arg', argument));
      meta.textContent = note ?? toolChangeBadge(toolName, input);
      showFailure(state, resultPreview);
      fillBody(toolName, resultPreview);
    },
    markAutoApproved(reason) {
      if (auto) return;
      auto = createPart('span', 'tool-row-auto', t('stream.auto'));
      auto.title = reason;
      meta.before(auto);
    },
  };
}

function failureText(t: Translate, state: ToolState, preview: string): string | undefined {
  const firstLine = preview.split(/\r?\n/).find((line) => line.trim() !== '');
  const reason = firstLine?.trim() ?? '';
  const ownReason = isForStudent(reason, getLocale()) ? shortenText(reason, MAX_REASON_CHARS) : '';
  const shortReason = UNREAD_FILE.test(reason) ? t('stream.unread') : ownReason;
  switch (state) {
    case 'stopped':
      return t('stream.stepStopped');
    case 'denied': {
      const key = reason ? DENY_REASON_KEYS.get(reason) : 'stream.denyByStudent';
      return t('stream.stepDenied', { reason: key ? t(key) : shortReason || t('stream.stepFailedNoReason') });
    }
    case 'error':
      return shortReason ? t('stream.stepFailed', { reason: shortReason }) : t('stream.stepFailedNoReason');
    default:
      return undefined;
  }
}

/**
 * Whether the student can understand a tool's message. Messages are meant for the agent, so they may be code or in the
 * wrong language. The agent then explains them.
 */
export function isForStudent(reason: string, locale: Locale): boolean {
  const ownWords = reason.replace(QUOTED, '');
  return !FOR_AGENT.test(ownWords) && /[가-힣]/.test(ownWords) === (locale === 'ko');
}
