import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { type AskChoiceDecisionRequest, isNonEmptyIpcString } from '@zolt/agent-protocol/request-guards';
import type { WorkflowQuestion } from '@zolt/agent-protocol/workflow-types';
import type { AskChoiceRequest } from '../../protocol/cards';
import { errorResult, STOPPED, textResult } from '../results';
import { cardText } from './card-text';

/** Shows questions to the student and waits until they are answered or closed. */
export type AskChoiceBridge = (
  request: Omit<AskChoiceRequest, 'conversationId'>,
  signal: AbortSignal,
) => Promise<AskChoiceDecisionRequest>;

interface AskChoiceInput {
  questions: {
    requirementId?: string;
    question: string;
    header: string;
    options: { label: string; description?: string }[];
    multiSelect?: boolean;
  }[];
}

const MAX_QUESTIONS = 4;
const MIN_OPTIONS = 2;
const MAX_OPTIONS = 4;
const HEADER_MAX = 12;

export async function executeAskChoice(
  ask: AskChoiceBridge,
  input: unknown,
  requestId: string,
  signal: AbortSignal,
): Promise<ToolContentItem[]> {
  if (signal.aborted) return errorResult(STOPPED);
  const questions = (input as AskChoiceInput).questions.map(toQuestion);
  if (questions.length === 0 || questions.length > MAX_QUESTIONS || !questions.every(isAnswerable)) {
    return errorResult(
      'ask_choice 입력이 올바르지 않아요: 질문은 1~4개, 각 질문의 options는 2~4개여야 합니다.',
    );
  }
  try {
    return textResult(describeAnswer(await ask({ requestId, questions }, signal)));
  } catch (error) {
    return errorResult(errorMessageOf(error));
  }
}

function toQuestion(input: AskChoiceInput['questions'][number], index: number): WorkflowQuestion {
  const { requirementId, question, header, options, multiSelect } = input;
  return {
    id: String(index),
    ...(isNonEmptyIpcString(requirementId) && { requirementId: requirementId.trim() }),
    question: cardText(question),
    header: cardText(header, HEADER_MAX),
    options: options
      .map((option) => ({ ...option, label: cardText(option.label) }))
      .filter(({ label }) => label),
    multiSelect: multiSelect === true,
    allowOther: true,
  };
}

function isAnswerable({ question, options }: WorkflowQuestion): boolean {
  return question !== '' && options.length >= MIN_OPTIONS && options.length <= MAX_OPTIONS;
}

function describeAnswer({ dismissed, response, answers }: AskChoiceDecisionRequest): string {
  if (dismissed) {
    return response?.trim()
      ? `사용자가 선택 대신 이렇게 답했어요: ${response.trim()}`
      : '사용자가 질문을 닫았습니다(답하지 않음). 이 결정을 임의로 확정하지 말고, 현재 요청 범위에서 안전하게 계속할 수 있는지 판단하세요.';
  }
  const lines = answers.map(
    ({ question, selected }) => `- ${question} → ${selected.join(', ') || '(선택 없음)'}`,
  );
  return ['사용자 선택:', ...lines].join('\n');
}
