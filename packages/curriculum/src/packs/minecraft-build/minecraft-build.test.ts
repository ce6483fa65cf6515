import { expect, test } from 'vitest';
import { missionsOf } from '../../form/pack';
import { failingChecks } from '../../testing/failing-checks';
import { MINECRAFT_BUILD } from './pack';

const MISSIONS = missionsOf(MINECRAFT_BUILD);
const GAME = `<!doctype html>${'<p>game</p>'.repeat(20)}`;

/** For each mission: the checks that fail at its start, and the files that make them pass. */
const STEPS = {
  'mb-1-just-ask': [['made-something', 'made-something-real'], { 'index.html': GAME }],
  'mb-2-what-is-missing': [['wrote-the-gap', 'gap-not-empty'], { 'wish.md': '2D' }],
  'mb-3-write-the-prd': [
    ['wrote-the-prd', 'prd-not-empty', 'built-from-the-prd'],
    { 'prd.md': 'Break blocks', 'index.html': GAME },
  ],
  'mb-4-check-and-fix': [[], {}],
  'mb-5-graphics': [['wrote-the-look', 'look-not-empty'], { 'graphics.md': 'Fog' }],
  'mb-6-look-and-refine': [[], {}],
  'mb-7-ui-ux': [['wrote-the-ui', 'ui-not-empty'], { 'ui.md': 'A border' }],
  'mb-8-use-and-refine': [[], {}],
  'mb-9-game-feel': [['wrote-the-feel', 'feel-not-empty'], { 'feel.md': 'Pieces' }],
  'mb-10-core-loop': [['wrote-the-inventory', 'inventory-not-empty'], { 'inventory.md': 'Counts' }],
  'mb-11-crafting': [['wrote-the-crafting', 'crafting-not-empty'], { 'crafting.md': 'Planks' }],
  'mb-12-look-at-the-code': [['wrote-the-code-map', 'code-map-not-empty'], { 'code-map.md': 'HTML' }],
  'mb-13-finish-your-game': [['wrote-the-goal', 'goal-not-empty'], { 'goal.md': 'TNT' }],
} satisfies Record<string, [string[], Record<string, string>]>;

test('fails the checks at the start of a mission, and passes them with the files that the student makes', () => {
  expect(Object.keys(STEPS)).toEqual(MISSIONS.map(({ id }) => id));
  let folder: Record<string, string> = {};
  for (const mission of MISSIONS) {
    for (const file of mission.archive?.files ?? []) delete folder[file];
    const [failing, made] = STEPS[mission.id as keyof typeof STEPS];
    expect(failingChecks(mission, folder), mission.id).toEqual(failing);
    folder = { ...folder, ...made };
    expect(failingChecks(mission, folder), mission.id).toEqual([]);
  }
});

test.each([
  ['mb-1-just-ask', { 'index.html': '' }, ['made-something-real']],
  ['mb-1-just-ask', { 'index.html': ` \n${'x'.repeat(199)}` }, ['made-something-real']],
  ['mb-1-just-ask', { 'index.html': `x${'\n'.repeat(199)}` }, []],
  ['mb-2-what-is-missing', { 'wish.md': ' \n\n' }, ['gap-not-empty']],
  ['mb-8-use-and-refine', { 'index.html': GAME }, ['ui-not-empty']],
  ['mb-12-look-at-the-code', { 'code-map.md': 'HTML' }, ['still-runs']],
])('%s with the files %o fails %o', (id, files, failing) => {
  const mission = MISSIONS.find((one) => one.id === id);
  expect(mission && failingChecks(mission, files)).toEqual(failing);
});
