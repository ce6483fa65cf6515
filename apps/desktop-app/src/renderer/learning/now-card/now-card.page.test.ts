import type { MissionValidator } from '@zolt/agent-protocol/course/mission-spec';
import type { ValidatorResultView } from '@zolt/agent-runtime/protocol/learning';
import { beforeEach, expect, test } from 'vitest';
import { markdownLoaded } from '../../conversation/markdown/lazy-markdown';
import { testBundle, testMission, testPack } from '../../testing/test-course';
import { applyContentBundle } from '../pack-catalogue';
import { type NowCardView, renderNowCard } from './now-card';

const label = (text: string) => ({ ko: text, en: text });
const validators: MissionValidator[] = [
  { id: 'page', capabilityId: 'evaluation', type: 'artifact_exists', target: 'index.html' },
  {
    id: 'tests',
    capabilityId: 'evaluation',
    type: 'code_execution',
    template: 'node_eval_core',
    expect: 'pass',
  },
  { id: 'talk', capabilityId: 'evaluation', type: 'semantic', rubric: 'Asks precisely' },
  { id: 'score', capabilityId: 'evaluation', type: 'metric_threshold', metric: 'fps', min: 30 },
];
const mission = testMission('m-1', {
  title: label('<b>Jump</b>'),
  brief: label('Send this:\n\n> Jump!'),
  validators,
});

await markdownLoaded;
beforeEach(() => {
  applyContentBundle(
    testBundle([testPack('m', 1)], {
      VALIDATOR_LABELS: { page: label('The page is there') },
      VALIDATOR_WHEN_FAILED: { page: label('Ask for a page'), tests: label('Never shown') },
      MISSION_LESSONS: { 'm-1': '__zolt/lessons/m/index.html' },
      MISSION_ANSWERS: { 'm-1': { file: 'wish.md', label: label('My wish'), placeholder: label('I wish…') } },
      MISSION_SUMMARIES: { 'm-1': label('Make it jump') },
    }),
  );
});

function draw(given: Partial<NowCardView> = {}) {
  const card = document.createElement('section');
  card.innerHTML = renderNowCard({
    mission,
    path: { title: 'Pack', done: 3, total: 13 },
    results: undefined,
    running: false,
    working: undefined,
    stage: 'check',
    collapsed: false,
    answer: '',
    saveNote: '',
    hint: { text: undefined, loading: false, exhausted: false },
    elsewhere: false,
    isFolderGone: false,
    stopConfirm: false,
    locale: 'en',
    ...given,
  });
  const textOf = (selector: string) =>
    [...card.querySelectorAll(selector)].map(({ textContent }) => textContent.replace(/\s+/g, ' ').trim());
  return { card, textOf, marks: () => textOf('.check-mark').join('') };
}

test.each<[NowCardView['stage'], string, string[]]>([
  ['lesson', 'Open lesson', ['Open my work', 'Run checks', 'Complete mission', 'Collapse']],
  ['check', 'Run checks', ['Open lesson', 'Open my work', 'Complete mission', 'Collapse']],
  ['complete', 'Complete mission', ['Open lesson', 'Open my work', 'Run checks', 'Collapse']],
])('at the stage "%s", one button is primary and the others stay available', (stage, primary, others) => {
  const { textOf } = draw({ stage });
  expect(textOf('.primary')).toEqual([primary]);
  expect(textOf('.now-actions button')).toEqual(others);
});

test('shows the state of each check, its failures and the advice', () => {
  const results: ValidatorResultView[] = [
    { validatorId: 'page', result: 'fail', detail: { failures: [] } },
    {
      validatorId: 'tests',
      result: 'fail',
      detail: {
        failures: [
          { name: '', message: '공이 움직이지 않아요. / The ball doesn’t move.' },
          { name: '', message: '3개 / 5개' },
          ...Array.from({ length: 6 }, (_, index) => ({ name: `<i>${index}</i>`, message: '' })),
        ],
        passed: 3,
        failed: 2,
      },
    },
    { validatorId: 'gone', result: 'error' },
  ];
  const { textOf, marks } = draw({ results });
  expect([marks(), ...textOf('.now-tally, .now-count')]).toEqual([
    '✗✗··',
    'Checks 0/2',
    '0/2 · 2 at completion',
  ]);
  expect(textOf('.check-name')).toEqual(['The page is there', 'tests', 'talk', 'score']);
  expect(textOf('.check-reason > p')).toEqual([
    'Ask for a page',
    "2 of 5 checks inside this one don't pass yet.",
  ]);
  expect(textOf('.check-reason li')).toEqual([
    'The ball doesn’t move.',
    '3개 / 5개',
    ...[0, 1, 2, 3].map((n) => `<i>${n}</i>`),
    '…and 2 more',
  ]);
});

test.each<[string, ValidatorResultView[], boolean, string]>([
  ['not run yet', [], false, '····'],
  ['running', [{ validatorId: 'page', result: 'pass' }], true, '⋯⋯··'],
  [
    'unrunnable, broken, passed or never judged',
    [
      { validatorId: 'page', result: null, skipped: 'unsupported_type' },
      { validatorId: 'tests', result: 'error' },
      { validatorId: 'talk', result: 'pass' },
      { validatorId: 'score', result: 'pass' },
    ],
    false,
    '!!✓·',
  ],
])('marks checks that are %s', (_, results, running, marks) => {
  expect(draw({ results, running }).marks()).toBe(marks);
});

test('the collapsed card shows the next step without the details', () => {
  const { card, textOf } = draw({ collapsed: true, elsewhere: true });
  expect(textOf('button')).toEqual([
    '3/13 <b>Jump</b>',
    'Run checks',
    'Make it jump',
    'Go to the mission chat',
  ]);
  expect(card.querySelector('.now-body')).toBeNull();
});

test('renders the brief as Markdown, and keeps every character of the typed answer', () => {
  const { card, textOf } = draw({ answer: '\n</textarea><b>' });
  expect(textOf('.now-brief blockquote')).toEqual(['Jump!']);
  expect(card.querySelector('textarea')?.value).toBe('\n</textarea><b>');
});

test('hides the tally if no check runs on this computer, and "Run checks" if there are no checks at all', () => {
  const judgedLater = draw({ mission: { ...mission, validators: validators.slice(2, 3) } });
  expect(judgedLater.textOf('.now-tally, .now-count')).toEqual(['0/0 · 1 at completion']);
  const unchecked = draw({ mission: { ...mission, validators: [] }, stage: 'complete' });
  expect(unchecked.textOf('.now-checks, [data-learning-action="run-validators"]')).toEqual([]);
});
