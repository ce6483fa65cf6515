import { isRecord } from './records';

export { isRecord as isIpcRecord } from './records';

// Text lengths are in UTF-16 code units, as in the page's text boxes.
export const IPC_ID_MAX_CHARS = 256;
export const PLAN_FOLLOW_UP_MAX_CHARS = 20_000;
export const PLAN_TEXT_MAX_CHARS = 100_000;
export const FILL_BLANKS_MAX_BLANKS = 12;
export const ATTACHMENT_MAX_FILES = 10;
export const ATTACHMENT_MAX_BYTES = 10 * 1024 * 1024;
export const ATTACHMENT_MAX_TOTAL_BYTES = 25 * 1024 * 1024;

/** A blank in a worksheet line, such as "{animal}". */
export const FILL_BLANK_TOKEN = /\{([a-z][a-z0-9_]*)\}/;

const ASK_CHOICE_MAX_ANSWERS = 4;
/** Four options and the student's own text. */
const ASK_CHOICE_MAX_SELECTED = 5;

export interface ApprovalDecisionRequest {
  conversationId: string;
  toolUseId: string;
  approved: boolean;
  reason?: string;
}

export interface PlanDecisionRequest {
  conversationId: string;
  planId: string;
  /** The revision of the plan that the student saw. */
  revision: number;
  action: 'execute' | 'revise' | 'cancel';
  editedPlanText?: string;
  followUp?: string;
  /** How much the model may reason. Same values as for a message. */
  reasoningEffort?: string;
}

export interface PlanDraftUpdateRequest {
  conversationId: string;
  planId: string;
  revision: number;
  planText: string;
}

export interface AskChoiceAnswer {
  questionId: string;
  requirementId?: string;
  question: string;
  header: string;
  /** The chosen labels, then the student's own text when there is one. */
  selected: string[];
}

export interface AskChoiceDecisionRequest {
  conversationId: string;
  requestId: string;
  answers: AskChoiceAnswer[];
  dismissed?: boolean;
  /** What the student wrote instead of choosing. Ignored unless `dismissed` is true. */
  response?: string;
}

export interface FillBlanksDecisionRequest {
  conversationId: string;
  requestId: string;
  dismissed?: boolean;
  /** The student's texts, keyed by the id of the blank. */
  answers: Record<string, string>;
}

export type FillBlanksSegment = { text: string } | { blankId: string };

export function isApprovalDecisionRequest(value: unknown): value is ApprovalDecisionRequest {
  return (
    isRecord(value) &&
    isNonEmptyIpcString(value.conversationId) &&
    isNonEmptyIpcString(value.toolUseId) &&
    typeof value.approved === 'boolean' &&
    isOptionalIpcString(value.reason)
  );
}

export function isPlanDecisionRequest(value: unknown): value is PlanDecisionRequest {
  return (
    isRecord(value) &&
    namesPlanDraft(value) &&
    (value.action === 'execute' || value.action === 'revise' || value.action === 'cancel') &&
    isOptionalIpcString(value.editedPlanText, PLAN_TEXT_MAX_CHARS) &&
    isOptionalIpcString(value.followUp) &&
    isOptionalIpcString(value.reasoningEffort)
  );
}

export function isPlanDraftUpdateRequest(value: unknown): value is PlanDraftUpdateRequest {
  return isRecord(value) && namesPlanDraft(value) && isBoundedIpcString(value.planText, PLAN_TEXT_MAX_CHARS);
}

export function isAskChoiceDecisionRequest(value: unknown): value is AskChoiceDecisionRequest {
  return (
    isRecord(value) &&
    isNonEmptyIpcString(value.conversationId) &&
    isNonEmptyIpcString(value.requestId) &&
    Array.isArray(value.answers) &&
    value.answers.length <= ASK_CHOICE_MAX_ANSWERS &&
    value.answers.every(isAskChoiceAnswer) &&
    isOptionalIpcBoolean(value.dismissed) &&
    isOptionalIpcString(value.response)
  );
}

export function isFillBlanksDecisionRequest(value: unknown): value is FillBlanksDecisionRequest {
  return (
    isRecord(value) &&
    isNonEmptyIpcString(value.conversationId) &&
    isNonEmptyIpcString(value.requestId) &&
    isOptionalIpcBoolean(value.dismissed) &&
    isRecord(value.answers) &&
    isBlankAnswers(Object.entries(value.answers))
  );
}

/** Splits a worksheet line at its blanks. Braces around anything else remain text. */
export function splitFillBlanksLine(line: string): FillBlanksSegment[] {
  // The pattern has a group, so `split` returns the id of a blank as every second piece.
  return line.split(FILL_BLANK_TOKEN).flatMap((piece, index): FillBlanksSegment[] => {
    if (index % 2 === 1) return [{ blankId: piece }];
    return piece === '' ? [] : [{ text: piece }];
  });
}

export function isBoundedIpcString(value: unknown, bound: number): value is string {
  return typeof value === 'string' && value.length <= bound;
}

/** Whether a value can be an id: a short text that is not blank. */
export function isNonEmptyIpcString(value: unknown): value is string {
  return isBoundedIpcString(value, IPC_ID_MAX_CHARS) && value.trim() !== '';
}

export function isOptionalIpcString(
  value: unknown,
  bound = PLAN_FOLLOW_UP_MAX_CHARS,
): value is string | undefined {
  return value === undefined || isBoundedIpcString(value, bound);
}

export function isOptionalIpcBoolean(value: unknown): value is boolean | undefined {
  return value === undefined || typeof value === 'boolean';
}

function namesPlanDraft(value: Record<string, unknown>): boolean {
  return (
    isNonEmptyIpcString(value.conversationId) &&
    isNonEmptyIpcString(value.planId) &&
    Number.isSafeInteger(value.revision) &&
    (value.revision as number) >= 1
  );
}

function isAskChoiceAnswer(value: unknown): value is AskChoiceAnswer {
  return (
    isRecord(value) &&
    isNonEmptyIpcString(value.questionId) &&
    isOptionalIpcString(value.requirementId, IPC_ID_MAX_CHARS) &&
    isBoundedIpcString(value.question, PLAN_FOLLOW_UP_MAX_CHARS) &&
    isBoundedIpcString(value.header, IPC_ID_MAX_CHARS) &&
    Array.isArray(value.selected) &&
    value.selected.length <= ASK_CHOICE_MAX_SELECTED &&
    value.selected.every((entry) => isBoundedIpcString(entry, PLAN_FOLLOW_UP_MAX_CHARS))
  );
}

function isBlankAnswers(entries: [string, unknown][]): boolean {
  return (
    entries.length <= FILL_BLANKS_MAX_BLANKS &&
    entries.every(
      ([blankId, text]) =>
        isBoundedIpcString(blankId, IPC_ID_MAX_CHARS) && isBoundedIpcString(text, PLAN_FOLLOW_UP_MAX_CHARS),
    )
  );
}
