import axe from 'axe-core';
import { afterEach, beforeAll, describe, expect, test } from 'vitest';
import { page as browserPage } from 'vitest/browser';
import { testBundle, testHubState, testMission, testPack } from '../../testing/test-course';
import { applyContentBundle } from '../pack-catalogue';
import { evaluateSpaces } from '../spaces';
import { renderDoneMoment } from './done-moment';
import { renderHub, renderHubSkeleton } from './hub';
import type { DoneMoment, HubState } from './hub-state';
import { renderMissionMap } from './mission-map';
import { renderSpacesSheet } from './spaces-sheet';
import '../../styles/index.css';
import '../styles/index.css';

const PROMPT_LEVEL_2 = {
  target: { kind: 'project', id: 'hard' },
  challengeable: true,
  display: [{ capabilityId: 'workflow.prompt', min: 2 }],
  clauses: [{ kind: 'level', capabilityId: 'workflow.prompt', min: 2 }],
} as const;
const GAME = testPack('game', 4);
const LONG = testPack('long', 30);
const HARD = testPack('hard', 2, { unlock: structuredClone(PROMPT_LEVEL_2) as never });
const SOON = testPack('soon', 0);
const PACKS = [GAME, HARD, SOON];
const FACTS = { levels: {}, evidenceCounts: {}, contextDistances: {} };
const OWN_WORK = 'data:image/gif;base64,R0lGODlhAQABAAAAACwAAAAAAQABAAA=';

beforeAll(() =>
  applyContentBundle(
    testBundle(PACKS, {
      PACK_UNITS: {
        long: [{ title: { ko: '1부', en: 'Part 1' }, missionIds: LONG.missions.map(({ id }) => id) }],
        game: [
          { title: { ko: '1부', en: 'Part 1' }, missionIds: ['game-1', 'game-2'] },
          { title: { ko: '2부', en: 'Part 2' }, missionIds: ['game-3', 'game-4'] },
        ],
      },
      MISSION_ARTIFACTS: { 'game-1': 'index.html' },
      MISSION_LESSONS: { 'game-3': 'lesson.html' },
    }),
  ),
);
afterEach(() => document.documentElement.classList.remove('theme-light'));

const hub = (given: Partial<HubState> = {}) => renderHub(testHubState(PACKS, given));
const map = (given: Partial<HubState> = {}, pack = GAME) =>
  renderMissionMap(pack, testHubState(PACKS, given));

/** Puts the markup on the page and returns the page's text. */
function draw(markup: string): string {
  document.body.innerHTML = `<main class="lobby">${markup}</main>`;
  return document.body.textContent.replace(/\s+/g, ' ');
}

/** Lists the matching controls as "action: text". */
const controls = (selector: string) =>
  [...document.querySelectorAll<HTMLElement>(selector)].map(
    ({ dataset, textContent }) => `${dataset.learningAction}: ${textContent?.trim()}`,
  );

const ALL = [...GAME.missions, ...HARD.missions].map(({ id }) => id);
const PRACTICED = [
  {
    capabilityId: 'workflow.prompt',
    level: 2,
    xp: 30,
    xpToNext: 70,
    lastPracticedAt: '2026-03-05T12:00:00Z',
  },
];

const MOMENT: DoneMoment = {
  pack: GAME,
  finished: testMission('game-2'),
  done: 2,
  total: 4,
  levelUps: [{ capabilityId: 'workflow.prompt', previousLevel: 1, nextLevel: 2 }],
  thisSitting: GAME.missions.slice(0, 2),
  next: GAME.missions[2],
  cover: OWN_WORK,
};

describe('the hub', () => {
  test.each<[string, Partial<HubState>, string, string[]]>([
    [
      'nothing is done yet',
      {},
      'start-project-mission: Start',
      ['First up: Pack game.', 'First visit', 'Start here', '4 missions', 'Other projects', '2 missions'],
    ],
    [
      'the progress could not be read',
      { isProgressUnknown: true },
      'start-project-mission: Start',
      ["Can't load your progress yet", 'Next mission · Mission game-1'],
    ],
    [
      'only missions of another space are done',
      { completed: new Set(['elsewhere-1']), states: PRACTICED },
      'start-project-mission: Start',
      ['First up: Pack game.', 'Last time'],
    ],
    [
      'a pack is in progress',
      { completed: new Set(['game-1']), folderPackId: 'game', states: PRACTICED },
      'start-project-mission: Keep building',
      ['You are here', 'Last done: Mission game-1', 'up to 1/4', '3 to go', '0/2 Starts in a new folder'],
    ],
    [
      'a pack has a folder but no finished mission',
      { packsWithFolder: new Set(['game']), states: PRACTICED },
      'start-project-mission: Keep building',
      ['Pack game 0/4 — pick up where you left off.', 'Last time', 'Continue here', '4 to go'],
    ],
    [
      'a mission is running',
      { active: GAME.missions[1] },
      'resume-mission: Resume',
      ['Pack game 0/4 — a mission is waiting.', 'In progress', 'Your mission stays here.'],
    ],
    [
      'the running mission belongs to no pack',
      { active: testMission('practice') },
      'resume-mission: Resume',
      ['Mission practice — a mission is waiting.', 'Pack game', 'Pack hard'],
    ],
    [
      'the next pack is a challenge',
      { completed: new Set(GAME.missions.map(({ id }) => id)), facts: FACTS },
      'start-project-mission: Take the challenge',
      ['New project — Pack hard.'],
    ],
    [
      'the pack of the open folder is finished',
      { completed: new Set(GAME.missions.map(({ id }) => id)), folderPackId: 'game' },
      'show-game: Open my work',
      ['All 4 missions done.', 'Next project — starts in a new folder'],
    ],
    [
      'all packs are finished',
      { completed: new Set(ALL) },
      'open-pack-map: Look back',
      ['Your work is still in its project folder.', 'Other projects'],
    ],
  ])('offers exactly one next step when %s', (_case, given, step, texts) => {
    const words = draw(hub(given));
    expect(controls('.primary')).toEqual([step]);
    for (const text of texts) expect(words).toContain(text);
    expect(words).not.toContain('up to 0');
    expect(document.querySelectorAll('[data-hub-focus]')).toHaveLength(1);
  });

  test('mentions a new folder only for packs that have none', () => {
    const completed = new Set(GAME.missions.map(({ id }) => id));
    const words = draw(hub({ completed, folderPackId: 'game', packsWithFolder: new Set(['game', 'hard']) }));
    expect(words).toContain('0/2 2 missions');
    expect(words).not.toContain('new folder');
    const withBegun = testHubState([...PACKS, testPack('begun', 2)], { folderPackId: 'game' });
    const someAreNew = draw(renderHub({ ...withBegun, completed: completed.add('begun-1') }));
    expect(someAreNew.match(/new folder/g)).toHaveLength(1); // on the card of the pack "hard"
  });

  test.each([
    ['hub', hub],
    ['mission map', map],
  ])('does not show unknown progress as zero on the %s', (_name, render) => {
    const given = { isProgressUnknown: true, packsWithFolder: new Set(['game']) };
    expect(draw(render(given))).not.toMatch(/0\/|First visit|not yet|to go/);
  });

  test('shows no button on a pack without missions', () => {
    const words = draw(renderHub(testHubState([SOON])));
    expect(words).toContain('No project is open yet.');
    expect(controls('.pack-card button')).toEqual([]);
    expect(document.querySelector('[data-hub-focus]')?.textContent).toBe('Academy');
  });

  test('wraps titles to at most two lines at a zoom of 200 %', async () => {
    await browserPage.viewport(550, 380);
    const title = { ko: '데이터로 1등 가리기', en: '데이터로 1등 가리기' };
    const packs = ['one', 'two'].map((id) => testPack(id, 2, { title }));
    draw(renderHub(testHubState(packs, { active: packs[0]?.missions[0] })));
    for (const heading of document.querySelectorAll('.hero-title h2, .pack-card h3')) {
      const lines =
        heading.getBoundingClientRect().height / Number.parseFloat(getComputedStyle(heading).lineHeight);
      expect(lines, heading.outerHTML).toBeLessThan(2.5);
    }
  });

  test('escapes markup in titles', () => {
    const title = { ko: '', en: '<img src=x> "quoted" & more' };
    const pack = testPack('wild', 1, { title, missions: [testMission('wild-1', { title })] });
    const words = draw(renderHub(testHubState([pack])) + renderMissionMap(pack, testHubState([pack])));
    expect(words.split(title.en)).toHaveLength(6);
  });
});

describe('the mission map', () => {
  test('offers to continue a pack that has a folder but no finished mission', () => {
    expect(draw(map({ packsWithFolder: new Set(['game']) }))).toContain('Continue here');
    expect(controls('.step.is-now button')).toEqual(['start-project-mission: Keep building']);
  });

  test('collapses finished units and highlights the current mission', () => {
    const words = draw(map({ completed: new Set(['game-1', 'game-2']), states: PRACTICED }));
    expect(controls('.unit-done .step button')).toEqual([
      'view-artifact: Mission game-1',
      'start-project-mission: Do it again',
      'start-project-mission: Do it again',
    ]);
    expect(controls('.step.is-now button')).toEqual(['start-project-mission: Keep building']);
    expect(document.querySelector('.step.is-now')?.textContent).toContain('Has a lesson');
    expect(document.querySelector('.step:last-child .hub-icon-trophy')).not.toBeNull();
    expect(words).toContain('See 2 finished missions');
    expect(document.querySelector('.level-bar rect')?.getAttribute('width')).toBe('30%');
  });

  test('the spinner on a busy button of a finished mission is round', () => {
    draw(map({ completed: new Set(['game-1', 'game-2']) }));
    for (const fold of document.querySelectorAll('details')) fold.open = true;
    const sizes = [...document.querySelectorAll('.unit-done .step button')].map((button) => {
      button.ariaBusy = 'true';
      const { width, height } = getComputedStyle(button, '::after');
      return Number.parseFloat(width) / Number.parseFloat(height);
    });
    expect(sizes).toEqual([1, 1, 1]);
  });

  test('highlights a finished mission as the current one while it runs again', () => {
    draw(map({ completed: new Set(ALL), active: GAME.missions[2] }));
    expect(controls('.step.is-now button')).toEqual(['resume-mission: Resume', 'open-lesson: Open lesson']);
    expect(document.querySelectorAll('.unit-done')).toHaveLength(1);
  });

  test('never hides a focused button behind the sticky headings', () => {
    const completed = new Set(LONG.missions.slice(0, -1).map(({ id }) => id));
    document.body.innerHTML = `<main class="lobby"><div class="lobby-body">${map({ completed }, LONG)}</div></main>`;
    const hidden = [...document.querySelectorAll<HTMLElement>('.step button')].reverse().filter((button) => {
      button.focus();
      const { x, y, width, height } = button.getBoundingClientRect();
      return !button.contains(document.elementFromPoint(x + width / 2, y + height / 2));
    });
    expect(hidden).toEqual([]);
  });

  test('keeps the sticky heading at the very top, and shows the label of the current mission in a low window', async () => {
    await browserPage.viewport(550, 380); // the usual window at a zoom of 200 %
    document.body.innerHTML = `<main class="lobby"><div class="lobby-body">${map()}</div></main>`;
    const top = (selector: string) => document.querySelector(selector)?.getBoundingClientRect().top ?? 0;
    document.querySelector('.step.is-now')?.scrollIntoView({ block: 'center' });
    expect(top('.map-back')).toBe(top('.lobby-body'));
    const bubble = document.querySelector('.bubble');
    expect(document.elementFromPoint(60, top('.bubble') + 2)).toBe(bubble);
  });

  test('lists the unmet requirements of a challenge', () => {
    const words = draw(map({ facts: FACTS }, HARD));
    expect(words).toContain("1 condition isn't met yet. You can still take it on");
    expect(words).toContain('Prompt Lv.2 (now Lv.0)');
    expect(draw(map({ facts: { ...FACTS, truncated: true } }, HARD))).not.toContain('condition');
  });
});

describe('the done moment', () => {
  test('animates the ring by one mission and offers the next mission', () => {
    const words = draw(renderDoneMoment(MOMENT, 'en'));
    for (const text of ['Done this time · 1 · 2', 'Prompt Lv.1 → Lv.2', 'My work', '2/4 missions']) {
      expect(words).toContain(text);
    }
    const arc = document.querySelector('.ring-arc');
    expect([arc?.getAttribute('stroke-dashoffset'), arc?.getAttribute('data-ring-offset')]).toEqual([
      '84.82',
      '56.55',
    ]);
    expect(controls('.primary')).toEqual(['next-mission: Start next mission · Mission game-3']);
  });

  test('offers to open the finished work after the last mission', () => {
    const last = { ...MOMENT, done: 4, thisSitting: [], levelUps: undefined, next: undefined };
    const words = draw(renderDoneMoment(last, 'en'));
    expect(words).toContain('4/4 missions · all done!');
    expect(words).toContain('Moved on without the checks.');
    expect(words).not.toContain('Done this time');
    expect(controls('button')).toEqual(['show-game: Open my work', 'next-mission-later: Close']);
  });
});

test.each(['dark', 'light'])('every view passes the accessibility checks in the %s theme', async (theme) => {
  document.documentElement.classList.toggle('theme-light', theme === 'light');
  const surfaces = {
    'a first visit': hub(),
    'a running mission': hub({ active: GAME.missions[1], stopConfirm: true, covers: { game: OWN_WORK } }),
    'a finished project': hub({ completed: new Set(ALL), covers: { game: OWN_WORK } }),
    'the wait': renderHubSkeleton('en'),
    'the map': map({ completed: new Set(['game-1', 'game-2']), facts: FACTS }),
    'the spaces': `<h2>Later</h2>${renderSpacesSheet(
      evaluateSpaces(FACTS, (id) => id, 'en'),
      'en',
    )}`,
    'the done moment': renderDoneMoment(MOMENT, 'en'),
  };
  for (const [name, markup] of Object.entries(surfaces)) {
    draw(markup);
    const { violations } = await axe.run('main');
    const found = violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`));
    expect(found, name).toEqual([]);
  }
});
