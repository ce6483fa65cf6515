import { line } from './prompt/text';

/** The tools with which the model can apply a fix. */
export const FIXING_TOOL_NAMES = [
  'workspace_edit',
  'workspace_write',
  'workspace_apply_patch',
  'terminal_run',
];

/** Sent once if the model ends a turn by promising a fix for later that it could make now. */
export const DEFERRAL_NUDGE_TEXT = line(
  'Do not defer the fix. You have just diagnosed the issue, so apply the fix in this same turn: call',
  '`workspace_edit`, `workspace_write`, `workspace_apply_patch` or `terminal_run` now.',
  'Phrases such as "I\'ll fix it in the next turn", "다음에 수정할게요" or "in a follow-up" are not',
  'acceptable closings when the user asked for a fix.',
  'If nobody asked for this work, or the mission leaves it for later, change nothing and end the turn.',
);

/** Sent once when the model works through several steps without a to-do list. */
export const TODO_REMINDER_TEXT = [
  '<system-reminder>',
  line(
    'You have made several tool calls on what looks like a multi-step task without using `todo_write`.',
    'If the task has three or more distinct steps, call `todo_write` with a plan: pass the complete list on',
    'every call and keep exactly one item in_progress. If the task is simple, skip it.',
    'This is only a gentle reminder; ignore it if it does not apply.',
  ),
  '</system-reminder>',
].join('\n');

/** Number of tool calls in one turn after which the reminder is sent, if there is no to-do list yet. */
export const TODO_REMINDER_TOOL_CALL_THRESHOLD = 3;

// Match promises such as "I'll fix it in the next session", in Korean and English.
const DEFERRAL_PATTERNS = [
  /다음(?:에는?|\s*(?:(?:대화|세션)(?:에서)?|턴에?))\s*.{0,40}(?:수정|고치|처리|반영|적용|작업|구현|패치)/s,
  /나중에\s*.{0,40}(?:수정|고치|처리|반영|적용|작업|구현)/s,
  /추후(?:에|\s).{0,40}(?:수정|처리|반영|적용|작업)/s,
  /이후(?:에|\s).{0,40}(?:수정|처리|반영|작업)/s,
  /향후\s*(?:수정|처리|반영)/,
  /다음 번에/,
  /I'll\s+(?:fix|address|handle|implement|tackle|sort|patch|apply|do)\b.{0,80}\b(?:(?:another|future|next|subsequent)\s+(?:turn|session|conversation|message|reply|response|round|iteration|pass|pr|commit)|follow[-\s]?up)/is,
  /in\s+(?:a\s+)?(?:(?:follow[-\s]?up|future|next|another)\s+(?:turn|session|conversation|message|pr|commit)|follow[-\s]?up\b)/i,
  /leave\s+(?:this|that|it)\s+for\s+(?:a\s+)?(?:later|future|follow[-\s]?up|next)/i,
];

/** Whether an answer puts off a fix instead of making it. An answer that ends with a question never counts. */
export function isDeferralStall(text: string): boolean {
  const answer = text.trim();
  if (/[?？]$/.test(answer)) return false;
  return DEFERRAL_PATTERNS.some((pattern) => pattern.test(answer));
}
