import type { LocalizedLabel, MissionSpec, MissionValidator } from '@zolt/agent-protocol/course/mission-spec';
import { escapeHtml } from '@zolt/agent-protocol/escape-html';
import { isRecord } from '@zolt/agent-protocol/records';
import type { ValidatorDetail, ValidatorResultView } from '@zolt/agent-runtime/protocol/learning';
import type { Locale } from '../../page-i18n';
import { catalogue, checkName } from '../pack-catalogue';

export type CheckState = keyof typeof VALIDATOR_STATE_VIEW;

/** The details of a failed check that the now card shows. */
export type ShownDetail = Omit<ValidatorDetail, 'ambiguous'>;

export interface CheckCounts {
  /** Number of checks that run on this computer. */
  here: number;
  passed: number;
  /** Number of checks that are judged only when the mission is completed, or not at all. */
  later: number;
}

export const VALIDATOR_STATE_VIEW = {
  pass: { mark: '✓', className: 'is-pass', ko: '통과', en: 'Passed' },
  fail: { mark: '✗', className: 'is-fail', ko: '아직 통과 못 함', en: 'Not passing yet' },
  error: { mark: '!', className: 'is-error', ko: '오류', en: 'Error' },
  judgedLater: { mark: '·', className: 'is-deferred', ko: '완료할 때 검사', en: 'Checked at completion' },
  unjudged: { mark: '·', className: 'is-deferred', ko: '자동 검사 없음', en: 'No automatic check' },
  unrunnable: { mark: '!', className: 'is-error', ko: '실행 불가', en: "Can't run" },
  pending: { mark: '·', className: '', ko: '아직 검사 안 함', en: 'Not checked yet' },
  running: { mark: '⋯', className: 'is-running', ko: '검사 중', en: 'Checking' },
};

export const MAX_SHOWN_REASONS = 6;

const UNFINISHED_TEST = {
  ko: '검사를 끝내지 못했어요 — 멈추지 않는 코드이거나, 검사에 필요한 도구가 없을 수 있어요.',
  en: 'The check never finished — your code may not stop, or a tool it needs is missing.',
};
const NOTES: Partial<Record<CheckState, LocalizedLabel>> = {
  error: {
    ko: '검사를 돌리지 못했어요 — 미션 쪽 문제일 수 있어요.',
    en: "Couldn't run this check — it may be a problem with the mission.",
  },
  unrunnable: {
    ko: '이 검사를 실행할 수 없어요 — 미션 설정 문제예요.',
    en: "This check can't run — a problem with the mission itself.",
  },
  judgedLater: {
    ko: '미션을 끝낼 때 Agent와 나눈 대화를 보고 검사해요.',
    en: 'We check your conversation with the Agent when you finish the mission.',
  },
  unjudged: {
    ko: '아직 자동으로 검사하지 않는 항목이에요.',
    en: 'Nothing checks this one automatically yet.',
  },
};
const GATE = {
  ko: ' 이 검사가 통과해야 미션을 완료할 수 있어요.',
  en: ' This one has to pass before you can complete the mission.',
};

export function validatorDisplayState(
  type: MissionValidator['type'],
  given: ValidatorResultView | undefined,
  running: boolean,
): CheckState {
  if (type === 'semantic') return given?.result === 'pass' ? 'pass' : 'judgedLater';
  if (type === 'metric_threshold') return 'unjudged';
  if (running) return 'running';
  return given?.result ?? (given?.skipped ? 'unrunnable' : 'pending');
}

export function validatorNote(
  state: CheckState,
  type: MissionValidator['type'],
  locale: Locale,
): string | undefined {
  const note = state === 'error' && type === 'code_execution' ? UNFINISHED_TEST : NOTES[state];
  const isGate = state === 'error' || state === 'unrunnable';
  return note && `${note[locale]}${isGate ? GATE[locale] : ''}`;
}

/** Returns all checks of the mission with their results and states. */
export function checkStates(
  { validators }: MissionSpec,
  results: readonly ValidatorResultView[] = [],
  running = false,
) {
  return validators.map((validator) => {
    const result = results.find(({ validatorId }) => validatorId === validator.id);
    return { validator, result, state: validatorDisplayState(validator.type, result, running) };
  });
}

export function countChecks(mission: MissionSpec, results?: readonly ValidatorResultView[]): CheckCounts {
  return count(checkStates(mission, results));
}

/** Counts the checks, and renders them as list items. */
export function checkTally(
  mission: MissionSpec,
  results: readonly ValidatorResultView[] | undefined,
  running: boolean,
  locale: Locale,
): CheckCounts & { items: string } {
  const checks = checkStates(mission, results, running);
  return { ...count(checks), items: checks.map((check) => renderCheck(check, locale)).join('') };
}

function count(checks: ReturnType<typeof checkStates>): CheckCounts {
  const here = checks.filter(({ state }) => state !== 'judgedLater' && state !== 'unjudged');
  return {
    here: here.length,
    passed: here.filter(({ state }) => state === 'pass').length,
    later: checks.length - here.length,
  };
}

function renderCheck(
  { validator: { id, type }, result, state }: ReturnType<typeof checkStates>[number],
  locale: Locale,
): string {
  const { mark, className, [locale]: meaning } = VALIDATOR_STATE_VIEW[state];
  const note = validatorNote(state, type, locale);
  return `<li class="check ${className}">
    <span class="check-mark" role="img" aria-label="${meaning}">${mark}</span>
    <div class="check-text">
      <span class="check-name">${escapeHtml(checkName(id, locale))}</span>
      ${note ? `<p class="check-note">${note}</p>` : ''}
      ${state === 'fail' || state === 'error' ? renderReason(id, result, locale) : ''}
    </div>
  </li>`;
}

function renderReason(id: string, result: ValidatorResultView | undefined, locale: Locale): string {
  const reason = renderValidatorReason(normalizeValidatorDetail(result?.detail), locale);
  const advice = catalogue.VALIDATOR_WHEN_FAILED[id]?.[locale];
  return reason || (advice ? reasonBlock(leadLine(advice)) : '');
}

export function renderValidatorReason(detail: ShownDetail | undefined, locale: Locale): string {
  if (!detail) return '';
  const { needsSetup, raw } = detail;
  const runOutput = { ko: '실행 기록 보기', en: 'See the run output' }[locale];
  return reasonBlock(
    (needsSetup ? leadLine(needsSetup) : '') +
      renderFailures(detail, locale) +
      (raw
        ? `<details><summary>${runOutput}</summary><pre class="scrolls">${escapeHtml(raw)}</pre></details>`
        : ''),
  );
}

function renderFailures({ failures, passed, failed }: ShownDetail, locale: Locale): string {
  if (failures.length === 0) return '';
  const reasons = failures
    .slice(0, MAX_SHOWN_REASONS)
    .map(({ name, message }) => escapeHtml(inLanguage(message, locale) || name));
  const rest = failures.length - reasons.length;
  if (rest > 0) reasons.push({ ko: `…외 ${rest}개`, en: `…and ${rest} more` }[locale]);
  const list = `<ul>${reasons.map((reason) => `<li>${reason}</li>`).join('')}</ul>`;
  if (passed === undefined || failed === undefined) return list;
  const total = passed + failed;
  const count = {
    ko: `세부 검사 ${total}개 중 ${failed}개가 아직 안 맞아요.`,
    en: `${failed} of ${total} checks inside this one don't pass yet.`,
  };
  return leadLine(count[locale]) + list;
}

/**
 * Picks the page's language from a message such as "한국어 / English". The course's tests write both languages, because
 * they don't know which one the page uses.
 */
function inLanguage(message: string, locale: Locale): string {
  const [ko = '', en = '', ...others] = message.split(' / ');
  const isInBoth = /[가-힣]/.test(ko) && /^[a-z]/i.test(en) && others.length === 0;
  return isInBoth ? { ko, en }[locale] : message;
}

const reasonBlock = (markup: string) => markup && `<div class="check-reason">${markup}</div>`;
const leadLine = (text: string) => `<p>${escapeHtml(text)}</p>`;

/**
 * Validates the details of a failed check. A program in the student's project wrote them, so any field may be
 * malformed.
 */
export function normalizeValidatorDetail(value: unknown): ShownDetail | undefined {
  if (!isRecord(value)) return undefined;
  const { needsSetup, raw } = value;
  const passed = countOf(value.passed);
  const failed = countOf(value.failed);
  const detail: ShownDetail = {
    failures: (Array.isArray(value.failures) ? value.failures : [])
      .filter(isRecord)
      .map(({ name, message }) => ({ name: textOf(name), message: textOf(message) }))
      .filter(({ name, message }) => name || message),
    ...(passed !== undefined && { passed }),
    ...(failed !== undefined && { failed }),
    ...(textOf(needsSetup) && { needsSetup: textOf(needsSetup) }),
    ...(textOf(raw) && { raw: textOf(raw) }),
  };
  const isEmpty = detail.failures.length === 0 && Object.keys(detail).length === 1;
  return isEmpty ? undefined : detail;
}

const textOf = (value: unknown) => (typeof value === 'string' ? value : '');

function countOf(value: unknown): number | undefined {
  return Number.isFinite(value) ? Math.max(0, Math.trunc(value as number)) : undefined;
}
