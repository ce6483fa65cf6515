import type { ActiveMissionView, HintResult, LearningState } from '@zolt/agent-runtime/protocol/learning';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { testBundle, testMission, testPack } from '../../testing/test-course';
import { createTestPage } from '../../testing/test-page';
import { applyContentBundle } from '../pack-catalogue';
import { createCapabilityView } from './capability-view';
import type { CapabilityViewOptions } from './options';

const label = (text: string) => ({ ko: text, en: text });
const check = {
  id: 'page',
  capabilityId: 'evaluation',
  type: 'artifact_exists',
  target: 'index.html',
} as const;
const pack = testPack('a', 0, {
  missions: [testMission('a-1', { validators: [check] }), testMission('a-2'), testMission('a-3')],
});
const other = testPack('b', 1);
const bundle = testBundle([pack, other], {
  MISSION_ANSWERS: { 'a-1': { file: 'wish.md', label: label('My wish'), placeholder: label('I wish…') } },
  MISSION_STARTERS: { 'a-1': label('Make it jump') },
});

afterEach(() => applyContentBundle(null));
beforeEach(() => localStorage.clear());

/** A main process in which the first mission runs, unless a test wants something else. */
function start(given: Partial<CapabilityViewOptions> = {}) {
  const run = (mission = pack.missions[0], missionRunId = 'run-1') =>
    ({ spec: mission, missionRunId, conversationId: null }) as ActiveMissionView;
  const main = {
    running: run() as ActiveMissionView | null,
    learned: { completedMissionIds: [], capabilities: [], unlockFacts: {} } as unknown as LearningState,
    scope: { scope: '/p/a', kind: 'mission' as const, packId: 'a', freeRoot: '/p/free' },
    answerFile: '',
  };
  const page = createTestPage({
    zolt: {
      learningContentBundle: async () => bundle,
      learningGetActive: vi.fn(async () => main.running),
      learningGetState: vi.fn(async () => main.learned),
      learningWorldCovers: async () => ({}),
      learningAbandonMission: vi.fn(async () => ({ ended: true })),
      conversationScopeInfo: async () => main.scope,
      readWorkspaceFile: vi.fn(async (path) => ({
        path,
        content: main.answerFile,
        truncated: false,
        tooLarge: false,
        binary: false,
      })),
    },
  });
  const { el, zolt } = page;
  const view = createCapabilityView(
    {
      bridge: zolt,
      locale: () => 'en',
      folderPackId: () => main.scope.packId,
      onScreenChanged(screen) {
        el.lobbyScreen.hidden = screen !== 'lobby';
        el.chatScreen.hidden = screen !== 'chat';
      },
      ...given,
    },
    el,
  );
  el.chatScreen.hidden = false;
  view.init();
  const press = (action: string, host: HTMLElement = el.learningNowCard) =>
    host.querySelector<HTMLElement>(`[data-learning-action="${action}"]`)?.click();
  const cardShows = (text: string) =>
    vi.waitFor(() => expect(el.learningNowCard.textContent).toContain(text));
  return { page, el, zolt, main, view, run, press, cardShows };
}

test('a hint that arrives while the student types leaves the text, the caret and the box itself alone', async () => {
  const { el, zolt, press, cardShows } = start();
  await cardShows('My wish');
  let answer: (hint: HintResult) => void = () => {};
  vi.mocked(zolt.learningHint).mockImplementation(() => new Promise((resolve) => (answer = resolve)));
  press('ask-hint');
  const box = el.learningNowCard.querySelector('textarea') as HTMLTextAreaElement;
  box.focus();
  box.value = 'I wish it could fly';
  box.dispatchEvent(new InputEvent('input', { bubbles: true }));
  box.setSelectionRange(2, 6);
  answer({ hint: 'Look at the sky' });
  await cardShows('Look at the sky');
  expect([document.activeElement, box.value, box.selectionStart]).toEqual([box, 'I wish it could fly', 2]);
});

test('the answer file fills the box, but not over what was typed before it came', async () => {
  const { el, zolt, main, view, press, cardShows, run } = start();
  await cardShows('My wish');
  const box = () => el.learningNowCard.querySelector('textarea') as HTMLTextAreaElement;
  main.answerFile = 'From the file\n';
  main.running = run(pack.missions[0], 'run-2');
  await view.syncActive();
  await vi.waitFor(() => expect(box().value).toBe('From the file'));

  main.running = run(pack.missions[0], 'run-3');
  await view.syncActive();
  box().value = 'Mine';
  box().dispatchEvent(new InputEvent('input', { bubbles: true }));
  await new Promise((resolve) => setTimeout(resolve));
  expect(box().value).toBe('Mine');
  press('run-validators');
  await vi.waitFor(() => expect(zolt.learningSaveAnswer).toHaveBeenCalledExactlyOnceWith('wish.md', 'Mine'));
});

test('a finished mission offers the next one, and a moment that was closed does not come back', async () => {
  const { el, zolt, view, press, cardShows } = start();
  await cardShows('Mission a-1');
  vi.mocked(zolt.learningCompleteMission).mockResolvedValue({ levelUps: [], evidence: [] });
  press('complete-mission');
  const dialog = el.doneMomentDialog;
  await vi.waitFor(() => expect(dialog.open).toBe(true));
  const next = dialog.querySelector('.primary');
  expect([next?.textContent.trim(), document.activeElement]).toEqual([
    'Start next mission · Mission a-2',
    next,
  ]);
  expect(el.learningNowCard.hidden).toBe(true);
  dialog.requestClose(); // as the Escape key does
  view.collapseNowCard();
  view.noteTurnCompleted('c');
  expect(dialog.open).toBe(false);
});
