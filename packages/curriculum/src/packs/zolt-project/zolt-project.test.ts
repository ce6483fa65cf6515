import { join } from 'node:path';
import { resolveDeployRoot } from '@zolt/agent-runtime/publish/deploy-root';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { expect, test } from 'vitest';
import { missionsOf } from '../../form/pack';
import { failingChecks } from '../../testing/failing-checks';
import { folderAfter } from './finished-page';
import { ZOLT_PROJECT } from './pack';
import { SECTIONS } from './shared';

const MISSIONS = missionsOf(ZOLT_PROJECT);
const FINISHED = folderAfter(12, 'ko');

const failuresIn = (files: Record<string, string>) =>
  MISSIONS.flatMap((mission) => failingChecks(mission, files));

test.each(['ko', 'en'] as const)(
  'fails the checks of a mission before it is done, and passes them afterwards (%s)',
  (language) => {
    for (const [index, mission] of MISSIONS.entries()) {
      const all = mission.checks.map(({ id }) => id);
      expect(failingChecks(mission, folderAfter(index, language)), mission.id).toEqual(all);
      expect(failingChecks(mission, folderAfter(index + 1, language)), mission.id).toEqual([]);
    }
    expect(failuresIn(folderAfter(12, language))).toEqual([]);
  },
);

test('fails the matching checks when a section is missing', () => {
  const missed = SECTIONS.map(([, id]) => {
    const page = FINISHED['index.html']?.replace(`id="${id}"`, '') ?? '';
    return [id, ...failuresIn({ ...FINISHED, 'index.html': page })];
  });
  expect(missed).toEqual([
    ['first-draft'],
    ['question', 'zp-2-question-on-page'],
    ['ai-card', 'zp-3-ai-card-on-page'],
    ['dry-run', 'zp-4-dry-run-on-page'],
    ['data', 'zp-5-data-on-page'],
    ['chart', 'zp-6-chart-section', 'zp-6-chart-drawn'],
    ['revised', 'zp-7-revision-on-page'],
    ['tool', 'zp-8-tool-on-page'],
    ['source', 'zp-8-shows-the-source'],
    ['limits', 'zp-9-limits-section'],
    ['why', 'zp-10-value-on-top'],
    ['summary', 'zp-12-summary-on-page'],
  ]);
});

test('publishes the folder with the finished page, without answers and data', async () => {
  installNodeRunnerPlatform();
  const folderPath = join(import.meta.dirname, 'starter');
  expect(await resolveDeployRoot({ folderPath })).toMatchObject({ outputDir: 'site', candidates: [] });
});

const CHART = '<p id=chart';
const MANY = `${'가,나\n'.repeat(16_250)}`; // 65,000 characters

test.each([
  ['zp-1-first-screen-real', 'index.html', [` \n${'x'.repeat(200)}`], [` \n${'x'.repeat(199)}`]],
  ['zp-2-question-on-page', 'index.html', ["<p id='question'>", '<p id=question>'], ['<p id = "question">']],
  ['zp-4-named-the-limits', 'solution.md', ['### What it can’t do', '##못 하는 것'], ['## 못하는 것']],
  ['zp-5-data-has-rows', 'data/dataset.csv', ['a,b\r\n1,2'], ['a,b\n\n1,2', 'a\tb\n1\t2', 'a,b']],
  ['zp-5-data-readable', 'data/dataset.csv', [`${MANY}a\uFFFD`], ['', `${MANY}\uFFFD`, '\uFFFD,\uFFFD\n1,2']],
  [
    'zp-6-chart-drawn',
    'index.html',
    [`${CHART}${'x'.repeat(4_000)}<svg>`],
    [`<svg>${CHART}>`, `${CHART}${'x'.repeat(4_001)}<svg>`],
  ],
  [
    'zp-9-says-its-a-reference',
    'index.html',
    ['참고 도구', 'Reference tools'],
    ['preferences', 'reference Tool'],
  ],
  ['zp-11-fixed-something', 'feedback.md', ['설명을 추가했다', 'Changed it'], ['아무 일 없음', 'FIXED']],
  ['zp-12-next-question', 'summary.md', ['왜？\n끝'], ['끝.']],
])('%s accepts and refuses the right texts in %s', (id, file, accepted, refused) => {
  const fails = (text: string) => failuresIn({ ...FINISHED, [file]: text }).includes(id);
  expect(accepted.filter(fails)).toEqual([]);
  expect(refused.filter((text) => !fails(text))).toEqual([]);
});
