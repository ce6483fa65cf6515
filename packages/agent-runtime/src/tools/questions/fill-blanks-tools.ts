import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import {
  FILL_BLANKS_MAX_BLANKS,
  type FillBlanksDecisionRequest,
  splitFillBlanksLine,
} from '@zolt/agent-protocol/request-guards';
import type { FillBlank, FillBlanksRequest } from '../../protocol/cards';
import { errorResult, STOPPED, textResult } from '../results';
import { cardText, cardTexts } from './card-text';

/** Shows a worksheet to the student and waits until it is completed or closed. */
export type FillBlanksBridge = (
  request: Omit<FillBlanksRequest, 'conversationId'>,
  signal: AbortSignal,
) => Promise<FillBlanksDecisionRequest>;

interface FillBlanksInput {
  lines: { text: string }[];
  blanks: BlankInput[];
  title?: string;
  intro?: string;
  submitLabel?: string;
}

interface BlankInput {
  id: string;
  type: string;
  placeholder?: string;
  suggestions?: string[];
  multiline?: boolean;
  options?: string[];
  allowOther?: boolean;
  optional?: boolean;
}

type Line = FillBlanksRequest['lines'][number];

const MAX_LINES = 8;
const MAX_LINE_CHARS = 200;
const MIN_OPTIONS = 2;
const MAX_OPTIONS = 6;
const MAX_SUGGESTIONS = 6;
const MAX_TITLE = 40;
const MAX_INTRO = 100;
const MAX_SUBMIT = 20;
const ID_RE = /^[a-z][a-z0-9_]*$/;

export async function executeFillBlanks(
  fill: FillBlanksBridge,
  input: unknown,
  requestId: string,
  signal: AbortSignal,
): Promise<ToolContentItem[]> {
  if (signal.aborted) return errorResult(STOPPED);
  const worksheet = input as FillBlanksInput;
  const lines = worksheet.lines
    .map(({ text }) => ({ text: cardText(text, MAX_LINE_CHARS) }))
    .filter(({ text }) => text);
  const blanks = worksheet.blanks.map(toBlank);
  const problems = problemsOf(lines, blanks);
  if (problems.length > 0) return errorResult(`fill_blanks 입력 오류: ${problems.join(' ')}`);

  const title = cardText(worksheet.title, MAX_TITLE);
  const intro = cardText(worksheet.intro, MAX_INTRO);
  const submitLabel = cardText(worksheet.submitLabel, MAX_SUBMIT);
  const request = {
    requestId,
    lines,
    blanks,
    ...(title && { title }),
    ...(intro && { intro }),
    ...(submitLabel && { submitLabel }),
  };
  try {
    return textResult(describeAnswer(lines, await fill(request, signal)));
  } catch (error) {
    return errorResult(errorMessageOf(error));
  }
}

function toBlank(input: BlankInput): FillBlank {
  const type = input.type === 'choice' ? 'choice' : 'text';
  const placeholder = cardText(input.placeholder);
  const suggestions = cardTexts(input.suggestions ?? [], MAX_SUGGESTIONS);
  return {
    id: cardText(input.id),
    type,
    ...(placeholder && { placeholder }),
    ...(suggestions.length > 0 && { suggestions }),
    ...(input.multiline && { multiline: true }),
    ...(type === 'choice' && input.options && { options: cardTexts(input.options, MAX_OPTIONS) }),
    ...(input.allowOther && { allowOther: true }),
    ...(input.optional && { optional: true }),
  };
}

/** Returns all mistakes at once, so that the model can correct them in a single call. */
function problemsOf(lines: readonly Line[], blanks: readonly FillBlank[]): string[] {
  const segments = lines.flatMap(({ text }) => splitFillBlanksLine(text));
  const used = new Set(segments.flatMap((segment) => ('blankId' in segment ? [segment.blankId] : [])));
  const defined = new Set(blanks.map(({ id }) => id));
  return [
    ...(lines.length === 0 || lines.length > MAX_LINES ? ['lines는 1~8개여야 합니다.'] : []),
    ...(blanks.length === 0 || blanks.length > FILL_BLANKS_MAX_BLANKS ? ['blanks는 1~12개여야 합니다.'] : []),
    ...(defined.size < blanks.length ? ['중복된 blank id가 있습니다.'] : []),
    ...blanks.flatMap((blank) => problemsOfBlank(blank, used)),
    ...[...used].filter((id) => !defined.has(id)).map((id) => `문장의 {${id}} 정의가 blanks에 없습니다.`),
  ];
}

function problemsOfBlank({ id, type, options = [] }: FillBlank, used: ReadonlySet<string>): string[] {
  const isWellFormed = ID_RE.test(id);
  return [
    ...(isWellFormed ? [] : [`blank id 형식 오류: '${id}'`]),
    ...(type === 'choice' && options.length < MIN_OPTIONS
      ? [`choice 빈칸 '${id}'는 options가 2~6개 필요합니다.`]
      : []),
    ...(isWellFormed && !used.has(id) ? [`blank '${id}'가 어떤 문장에도 쓰이지 않았습니다.`] : []),
  ];
}

function describeAnswer(lines: readonly Line[], { dismissed, answers }: FillBlanksDecisionRequest): string {
  if (dismissed) {
    return '학생이 워크시트를 닫았습니다(완성하지 않음). 값을 임의로 지어내지 말고, 다시 안내하거나 현재 범위에서 안전하게 계속할 수 있는지 판단하세요.';
  }
  const filled = new Map(
    Object.entries(answers)
      .map(([id, answer]) => [id, answer.trim()] as const)
      .filter(([, answer]) => answer),
  );
  const completed = lines.map(({ text }) =>
    splitFillBlanksLine(text)
      .map((segment) => ('text' in segment ? segment.text : (filled.get(segment.blankId) ?? '____')))
      .join(''),
  );
  const values = [...filled].map(([id, answer]) => `${id}=${answer}`).join(', ');
  return [
    '학생이 채운 워크시트:',
    ...completed.map((line) => `- ${line}`),
    '',
    `값: ${values || '(없음)'}`,
  ].join('\n');
}
