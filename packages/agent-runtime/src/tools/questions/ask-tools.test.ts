import { isAskChoiceDecisionRequest } from '@zolt/agent-protocol/request-guards';
import { expect, it, vi } from 'vitest';
import { type AskChoiceBridge, executeAskChoice } from './ask-tools';

const option = (label: string) => ({ label });
const question = (labels: string[], more = {}) => ({
  question: ' Which? ',
  header: 'Which style do you like',
  options: labels.map(option),
  ...more,
});
const answering = (decision: Partial<Awaited<ReturnType<AskChoiceBridge>>>) =>
  vi.fn<AskChoiceBridge>(async () => ({ conversationId: 'c', requestId: 'r', answers: [], ...decision }));
const ask = (bridge: AskChoiceBridge, questions: object[], signal = new AbortController().signal) =>
  executeAskChoice(bridge, { questions }, 'r', signal);

it('trims the questions for the card, and returns the choices to the model', async () => {
  const answer = (selected: string[]) => ({ questionId: '0', question: 'Which?', header: '', selected });
  const bridge = answering({ answers: [answer(['A', 'B']), answer([])] });
  const questions = [
    question(['A', ' ', ' B '], { requirementId: ' r1 ' }),
    question(['C', 'D'], { multiSelect: true }),
  ];
  expect(await ask(bridge, questions)).toEqual([
    { type: 'text', text: '사용자 선택:\n- Which? → A, B\n- Which? → (선택 없음)' },
  ]);
  const shown = { question: 'Which?', header: 'Which style ', allowOther: true };
  expect(bridge.mock.calls[0]?.[0]).toEqual({
    requestId: 'r',
    questions: [
      { ...shown, id: '0', requirementId: 'r1', options: [option('A'), option('B')], multiSelect: false },
      { ...shown, id: '1', options: [option('C'), option('D')], multiSelect: true },
    ],
  });
});

it.each([
  [{ dismissed: true, response: ' later ' }, '사용자가 선택 대신 이렇게 답했어요: later'],
  [{ dismissed: true, response: ' ' }, '사용자가 질문을 닫았습니다(답하지 않음).'],
])('tells the model how the card was closed: %j', async (decision, told) => {
  expect(await ask(answering(decision), [question(['A', 'B'])])).toMatchObject([
    { type: 'text', text: expect.stringContaining(told) },
  ]);
});

it.each([
  ['a call without questions', []],
  ['five questions', Array.from({ length: 5 }, () => question(['A', 'B']))],
  ['a question with only one non-blank option', [question(['A', ' '])]],
  ['a question with five options', [question(['A', 'B', 'C', 'D', 'E'])]],
  ['an empty question', [question(['A', 'B'], { question: ' ' })]],
])('refuses %s', async (_case, questions) => {
  const bridge = answering({});
  expect(await ask(bridge, questions)).toMatchObject([
    { type: 'error', message: expect.stringMatching(/^ask_choice 입력이 올바르지 않아요/) },
  ]);
  expect(bridge).not.toHaveBeenCalled();
});

it("shortens long texts so that the card's answer passes validation", async () => {
  const long = 'x'.repeat(30_000);
  const bridge = answering({});
  await ask(bridge, [question([long, 'B'], { question: long, requirementId: long })]);
  const shown = bridge.mock.calls[0]?.[0].questions[0];
  expect(shown).toBeDefined();
  const answers = [{ questionId: shown?.id, ...shown, selected: [shown?.options[0]?.label] }];
  expect(isAskChoiceDecisionRequest({ conversationId: 'c', requestId: 'r', answers })).toBe(true);
});

it('reports a failure to show the card, and shows no card in a cancelled turn', async () => {
  const broken = () => Promise.reject(new Error('no window'));
  expect(await ask(broken, [question(['A', 'B'])])).toEqual([{ type: 'error', message: 'no window' }]);
  expect(await ask(broken, [question(['A', 'B'])], AbortSignal.abort())).toEqual([
    { type: 'error', message: '취소되었습니다.' },
  ]);
});
