import { expect, it, vi } from 'vitest';
import { executeFillBlanks, type FillBlanksBridge } from './fill-blanks-tools';

const answering = (decision: Partial<Awaited<ReturnType<FillBlanksBridge>>>) =>
  vi.fn<FillBlanksBridge>(async () => ({ conversationId: 'c', requestId: 'r', answers: {}, ...decision }));
const fill = (bridge: FillBlanksBridge, lines: string[], blanks: object[], more = {}) =>
  executeFillBlanks(
    bridge,
    { lines: lines.map((text) => ({ text })), blanks, ...more },
    'r',
    new AbortController().signal,
  );

it('trims the worksheet for the card, and returns the completed lines to the model', async () => {
  const bridge = answering({ answers: { job: ' cook ', why: ' ' } });
  const options = ['1', ' ', '2', '3', '4', '5', '6', '7', '8'];
  const result = await fill(
    bridge,
    [' I want to be a {job} because {why}. ', ' '],
    [
      { id: 'job', type: 'choice', options, allowOther: true, optional: false },
      { id: 'why', type: 'text', placeholder: ' ', suggestions: [' ', 'fun '], multiline: true },
    ],
    { title: 'x'.repeat(50), intro: ' ', submitLabel: ' Go ' },
  );
  expect(result).toEqual([
    { type: 'text', text: '학생이 채운 워크시트:\n- I want to be a cook because ____.\n\n값: job=cook' },
  ]);
  expect(bridge.mock.calls[0]?.[0]).toEqual({
    requestId: 'r',
    lines: [{ text: 'I want to be a {job} because {why}.' }],
    blanks: [
      { id: 'job', type: 'choice', options: ['1', '2', '3', '4', '5', '6'], allowOther: true },
      { id: 'why', type: 'text', suggestions: ['fun'], multiline: true },
    ],
    title: 'x'.repeat(40),
    submitLabel: 'Go',
  });
});

const text = (id: string) => ({ id, type: 'text' });

it.each<[string, string[], object[], string]>([
  [
    'empty lines',
    [' '],
    [text('a')],
    "lines는 1~8개여야 합니다. blank 'a'가 어떤 문장에도 쓰이지 않았습니다.",
  ],
  ['duplicate ids', ['{a}'], [text('a'), text('a'), text('a')], '중복된 blank id가 있습니다.'],
  ['an id with a capital letter', ['{Job}'], [text('Job')], "blank id 형식 오류: 'Job'"],
  [
    'a choice with only one non-blank option',
    ['{a}'],
    [{ id: 'a', type: 'choice', options: ['x', ' '] }],
    "choice 빈칸 'a'는 options가 2~6개 필요합니다.",
  ],
  ['an unknown blank', ['{a} {b}'], [text('a')], '문장의 {b} 정의가 blanks에 없습니다.'],
  [
    'a blank cut in two',
    [`${'x'.repeat(198)}{a}`],
    [text('a')],
    "blank 'a'가 어떤 문장에도 쓰이지 않았습니다.",
  ],
])('refuses %s', async (_case, lines, blanks, problems) => {
  expect(await fill(answering({}), lines, blanks)).toEqual([
    { type: 'error', message: `fill_blanks 입력 오류: ${problems}` },
  ]);
});

it('tells the model not to invent answers when the student has closed the worksheet', async () => {
  expect(await fill(answering({ dismissed: true }), ['{a}'], [text('a')])).toMatchObject([
    { type: 'text', text: expect.stringContaining('학생이 워크시트를 닫았습니다') },
  ]);
});
