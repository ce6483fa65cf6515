import type {
  ActiveMissionView,
  CompleteMissionResult,
  HintResult,
  LearningState,
} from '@zolt/agent-runtime/protocol/learning';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import type { PageElements } from '../../elements';
import { testBundle, testMission, testPack } from '../../testing/test-course';
import { createTestPage, happen } from '../../testing/test-page';
import { applyContentBundle } from '../pack-catalogue';
import { createCapabilityView } from './capability-view';
import type { CapabilityViewOptions, PackFolderMove } from './options';

const unlockFacts = { levels: {}, evidenceCounts: {}, contextDistances: {} };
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
  MISSION_ARCHIVES: { 'a-3': { folder: 'first', files: ['index.html'] } },
});

afterEach(() => applyContentBundle(null));
beforeEach(() => localStorage.clear());

/**
 * Starts the view with a fake main process in which the first mission is running. Tests change `main` for other
 * situations.
 */
function start(given: Partial<CapabilityViewOptions> = {}) {
  const run = (mission = pack.missions[0], missionRunId = 'run-1') =>
    ({ spec: mission, missionRunId, conversationId: null }) as ActiveMissionView;
  const main = {
    running: run() as ActiveMissionView | null,
    learned: { completedMissionIds: [], capabilities: [], unlockFacts } as LearningState,
    scope: { scope: '/p/a', kind: 'mission' as const, packId: 'a', freeRoot: '/p/free' },
    answerFile: '',
    covers: {},
  };
  const page = createTestPage({
    zolt: {
      learningContentBundle: async () => bundle,
      learningGetActive: vi.fn(async () => main.running),
      learningGetState: vi.fn(async () => main.learned),
      learningWorldCovers: async () => main.covers,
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

const answerBox = ({ el }: { el: PageElements }) =>
  el.learningNowCard.querySelector('textarea') as HTMLTextAreaElement;
function typeAnswer(started: { el: PageElements }, text: string): void {
  answerBox(started).value = text;
  answerBox(started).dispatchEvent(new InputEvent('input', { bubbles: true }));
}

/** Makes the mocked method wait until the returned function is called with the answer. */
function deferAnswer<Answer>(method: unknown): (answer: Answer) => void {
  let settle: (answer: Answer) => void = () => {};
  vi.mocked(method as () => Promise<Answer>).mockImplementation(
    () => new Promise((resolve) => (settle = resolve)),
  );
  return (answer) => settle(answer);
}

test('shows the result of a mission that was handed in before a reload', async () => {
  const { el, zolt, main, run } = start();
  vi.mocked(zolt.learningUnshownCompletion).mockResolvedValue(run());
  main.running = null;
  const answer = deferAnswer<CompleteMissionResult>(zolt.learningCompleteMission);
  await vi.waitFor(() =>
    expect(zolt.learningCompleteMission).toHaveBeenCalledExactlyOnceWith('run-1', 'wish.md'),
  );
  expect(zolt.learningCompletionShown).not.toHaveBeenCalled();
  answer({ levelUps: [], evidence: [] });
  await vi.waitFor(() => expect(el.doneMomentDialog.textContent).toContain('Mission a-1 — done!'));
  expect(zolt.learningCompletionShown).toHaveBeenCalledExactlyOnceWith('run-1');
});

test('a running mission keeps its results and follows the current curriculum, and resuming it opens its conversation', async () => {
  const openConversation = vi.fn(async () => {});
  const enterPackFolder = vi.fn(async () => 'here' as const);
  const { el, zolt, main, view, run, press, cardShows } = start({
    enterPackFolder,
    openConversation,
    currentConversationId: () => 'another',
  });
  const results = [{ validatorId: 'page', result: 'pass' as const }];
  const older = { ...testMission('a-1', { validators: [check] }), title: label('As it was') };
  main.running = { ...run(older), conversationId: 'its-own', results };
  await cardShows('Checks 1/1');
  expect(el.learningNowCard.textContent).toContain('Mission a-1');
  expect(zolt.learningRenewMission).toHaveBeenCalledWith(pack.missions[0], 'run-1');
  view.openLobby();
  await vi.waitFor(() => expect(el.lobbyBody.textContent).toContain('Resume'));
  press('resume-mission', el.lobbyBody);
  await vi.waitFor(() => expect(el.lobbyScreen.hidden).toBe(true));
  expect(openConversation).toHaveBeenCalledExactlyOnceWith('its-own');
  expect(enterPackFolder).toHaveBeenCalledExactlyOnceWith('a'); // to fetch newer work from other computers
});

test("starting a mission that is already running in its folder opens the mission's conversation and keeps the results", async () => {
  const openConversation = vi.fn(async () => {});
  const { el, zolt, main, view, run, press, cardShows } = start({
    enterPackFolder: async () => 'moved',
    openConversation,
    currentConversationId: () => 'another',
  });
  main.running = null;
  view.openLobby();
  await vi.waitFor(() => expect(el.lobbyBody.querySelector('.primary')).not.toBeNull());
  vi.mocked(zolt.learningProvisionTemplate).mockResolvedValue({ status: 'already' });
  vi.mocked(zolt.learningStartMission).mockImplementation(async () => {
    main.running = {
      ...run(),
      conversationId: 'its-own',
      results: [{ validatorId: 'page', result: 'pass' }],
    };
    return { missionRunId: 'run-1', scaffoldLevel: 'S2' };
  });
  press('start-project-mission', el.lobbyBody);
  await vi.waitFor(() => expect(el.lobbyScreen.hidden).toBe(true));
  await cardShows('Checks 1/1');
  expect(openConversation).toHaveBeenCalledExactlyOnceWith('its-own');
});

test('tells why a mission could not start', async () => {
  const whyNotMoved = () => 'The disk is full';
  const { el, main, press } = start({ enterPackFolder: async () => 'failed', whyNotMoved });
  main.running = null;
  el.lobbyScreen.hidden = false;
  await vi.waitFor(() => expect(el.lobbyBody.textContent).toContain('Start'));
  press('start-project-mission', el.lobbyBody);
  await vi.waitFor(() => expect(el.learningToast.textContent).toBe('The disk is full'));
});

test('the done dialog cannot be closed while the next mission is starting', async () => {
  const { el, zolt, press, cardShows } = start();
  await cardShows('Mission a-1');
  vi.mocked(zolt.learningCompleteMission).mockResolvedValue({ levelUps: [], evidence: [] });
  press('complete-mission');
  await vi.waitFor(() => expect(el.doneMomentDialog.open).toBe(true));
  await vi.waitFor(() => expect(el.learningNowCard.classList).not.toContain('is-busy'));
  vi.mocked(zolt.learningProvisionTemplate).mockResolvedValue({ status: 'already' });
  const begin = deferAnswer<{ missionRunId: string }>(zolt.learningStartMission);
  press('next-mission', el.doneMomentDialog);
  await vi.waitFor(() => expect(zolt.learningStartMission).toHaveBeenCalled());
  press('next-mission-later', el.doneMomentDialog);
  press('show-game', el.doneMomentDialog);
  await userEvent.keyboard('{Escape}{Escape}');
  expect(el.doneMomentDialog.open).toBe(true);
  begin({ missionRunId: 'run-2' });
  await cardShows('Mission a-2');
  expect(el.doneMomentDialog.open).toBe(false);
});

test('a hint that arrives while the student types does not disturb the text, the caret or the focus', async () => {
  const { el, zolt, press, cardShows } = start();
  await cardShows('My wish');
  const answer = deferAnswer<HintResult>(zolt.learningHint);
  press('ask-hint');
  expect(el.learningNowCard.querySelector('[aria-busy]')?.textContent).toContain('Thinking…');
  const box = el.learningNowCard.querySelector('textarea') as HTMLTextAreaElement;
  box.focus();
  box.value = 'I wish it could fly';
  box.dispatchEvent(new InputEvent('input', { bubbles: true }));
  box.setSelectionRange(2, 6);
  answer({ hint: 'Look at the sky' });
  await cardShows('Look at the sky');
  expect([document.activeElement, box.value, box.selectionStart]).toEqual([box, 'I wish it could fly', 2]);
});

test('saves the answer when its box loses the focus', async () => {
  const { el, zolt, cardShows } = start();
  await cardShows('My wish');
  const box = el.learningNowCard.querySelector('textarea') as HTMLTextAreaElement;
  box.focus();
  box.value = 'A louder bell';
  box.dispatchEvent(new InputEvent('input', { bubbles: true }));
  box.blur();
  expect(zolt.learningSaveAnswer).toHaveBeenCalledExactlyOnceWith('wish.md', 'A louder bell', 'run-1');
});

test('the note that an answer was saved stays until the student types again', async () => {
  const { page, el, zolt, press, cardShows } = start();
  await cardShows('My wish');
  press('save-answer');
  await cardShows('Saved to wish.md');
  happen(page, 'onWorkspaceFilesChanged', undefined); // caused by the save itself
  await vi.waitFor(() => expect(zolt.learningGetActive).toHaveBeenCalledTimes(2));
  await new Promise((resolve) => setTimeout(resolve));
  expect(el.learningNowCard.textContent).toContain('Saved to wish.md');
  el.learningNowCard.querySelector('textarea')?.dispatchEvent(new InputEvent('input', { bubbles: true }));
  expect(el.learningNowCard.textContent).not.toContain('Saved');
});

test('fills the answer box from its file, unless the student has typed meanwhile', async () => {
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
  await vi.waitFor(() =>
    expect(zolt.learningSaveAnswer).toHaveBeenCalledExactlyOnceWith('wish.md', 'Mine', 'run-3'),
  );
  box().value = 'Mine, to the end';
  box().dispatchEvent(new InputEvent('input', { bubbles: true }));
  main.running = null; // the student has opened another folder
  await view.syncActive();
  expect(zolt.learningSaveAnswer).toHaveBeenLastCalledWith('wish.md', 'Mine, to the end', 'run-3');
});

test('an unsaved answer survives a failed save, changes by the agent and a reload', async () => {
  const first = start();
  await first.cardShows('My wish');
  vi.mocked(first.zolt.learningSaveAnswer).mockRejectedValue(new Error('ENOSPC'));
  typeAnswer(first, 'Mine');
  first.press('save-answer');
  await first.cardShows("Couldn't save");
  first.press('complete-mission'); // refused, because the file still has the older answer
  await vi.waitFor(() => expect(first.el.learningToast.textContent).toContain('nothing was checked'));
  expect(first.zolt.learningCompleteMission).not.toHaveBeenCalled();
  first.main.answerFile = 'Older';
  first.view.collapseNowCard();
  happen(first.page, 'onWorkspaceFilesChanged', undefined);
  first.view.noteTurnCompleted('c');
  await new Promise((resolve) => setTimeout(resolve));
  first.press('toggle-now-card');
  expect(answerBox(first).value).toBe('Mine');
  typeAnswer(first, 'Mine, to the end');

  const second = start();
  second.main.answerFile = 'Older';
  await vi.waitFor(() => expect(answerBox(second).value).toBe('Mine, to the end'));
  second.press('run-validators');
  await vi.waitFor(() =>
    expect(second.zolt.learningSaveAnswer).toHaveBeenCalledWith('wish.md', 'Mine, to the end', 'run-1'),
  );
  const third = start();
  third.main.answerFile = 'Tidied by the agent';
  await vi.waitFor(() => expect(answerBox(third).value).toBe('Tidied by the agent'));
});

test.each([
  ['the draft is based on the saved text', 'It is flat', 'It is', 'It is flat'],
  ['the student had emptied the box', '', 'It is', ''],
  ['the file is newer than the draft', 'It is flat', 'It is flat and small', 'It is flat and small'],
  ['the file was deleted', 'It is flat', undefined, 'It is flat'],
])(
  'after a crash, the newest answer is in the box and in the file: %s',
  async (_case, typed, saved, shown) => {
    const first = start();
    first.main.answerFile = 'It is\n';
    await vi.waitFor(() => expect(answerBox(first).value).toBe('It is'));
    typeAnswer(first, typed);
    const second = start();
    if (saved) second.main.answerFile = `${saved}\n`;
    else vi.mocked(second.zolt.readWorkspaceFile).mockRejectedValue(new Error('ENOENT'));
    const { calls } = vi.mocked(second.zolt.learningSaveAnswer).mock;
    const written = shown === saved ? [] : [['wish.md', shown, 'run-1']];
    await vi.waitFor(() =>
      expect([localStorage.getItem('zolt-answer-drafts'), calls]).toEqual(['[]', written]),
    );
    expect(answerBox(second).value).toBe(shown);
  },
);

test('restores a draft that an older version of the app has stored', async () => {
  localStorage.setItem('zolt-answer-drafts', '[["run-1","It is flat"]]');
  const started = start();
  started.main.answerFile = 'It is';
  await vi.waitFor(() => expect(answerBox(started).value).toBe('It is flat'));
});

test('updates the answer box when sync brings a newer answer', async () => {
  const started = start();
  started.main.answerFile = 'From home';
  await vi.waitFor(() => expect(answerBox(started).value).toBe('From home'));
  started.main.answerFile = 'From home, and from school';
  happen(started.page, 'onWorkspaceFilesChanged', undefined);
  await vi.waitFor(() => expect(answerBox(started).value).toBe('From home, and from school'));
});

test('ignores an answer file that arrives after another mission was opened', async () => {
  const started = start();
  const { zolt, main, view, run, cardShows } = started;
  const answer = deferAnswer<{ content: string }>(zolt.readWorkspaceFile);
  await cardShows('My wish');
  main.running = run(pack.missions[1], 'run-2');
  await view.syncActive();
  answer({ content: 'Of the other project' });
  vi.mocked(zolt.readWorkspaceFile).mockRejectedValue(new Error('ENOENT'));
  main.running = run();
  await view.syncActive();
  await new Promise((resolve) => setTimeout(resolve));
  expect(answerBox(started).value).toBe('');
});

test('keeps the size of the answer box and the scroll position until another mission shows', async () => {
  const { el, main, view, cardShows, run } = start();
  await cardShows('My wish');
  const body = () => el.learningNowCard.querySelector('.now-body') as HTMLElement;
  const box = () => el.learningNowCard.querySelector('textarea') as HTMLElement;
  body().style.cssText = 'height: 100px; overflow: auto';
  box().style.height = '300px';
  body().scrollTop = 50;
  await view.syncActive();
  expect([box().style.height, body().scrollTop]).toEqual(['300px', 50]);
  main.running = run(pack.missions[0], 'run-2');
  await view.syncActive();
  expect([box().style.height, body().scrollTop]).toEqual(['', 0]);
});

test('a finished mission offers the next one in a dialog that does not open again once closed', async () => {
  const { el, zolt, main, view, press, cardShows } = start();
  await cardShows('Mission a-1');
  vi.mocked(zolt.learningCompleteMission).mockImplementation(async () => {
    main.covers = { a: 'data:image/png;base64,' };
    return { levelUps: [], evidence: [] };
  });
  const offsets: (string | null | undefined)[] = [];
  const dialog = el.doneMomentDialog;
  const noteOffset = () => offsets.push(dialog.querySelector('.ring-arc')?.getAttribute('stroke-dashoffset'));
  dialog.addEventListener('focusin', () => requestAnimationFrame(noteOffset), { once: true });
  press('complete-mission');
  await vi.waitFor(() => expect(dialog.open).toBe(true));
  const next = dialog.querySelector('.primary');
  expect([next?.textContent.trim(), document.activeElement]).toEqual([
    'Start next mission · Mission a-2',
    next,
  ]);
  expect(el.learningNowCard.hidden).toBe(true);
  expect(dialog.textContent).toContain('My work');
  await vi.waitFor(() => expect(noteOffset() && offsets.at(-1)).toBe('75.40'));
  expect(offsets[0]).toBe('113.10'); // the ring starts at its old value
  dialog.requestClose(); // as the Escape key does
  view.collapseNowCard();
  view.noteTurnCompleted('c');
  expect(dialog.open).toBe(false);
});

test.each(['#input', '#learning-now-card textarea'])(
  'does not focus the button of the done dialog while the student is typing in %s',
  async (box) => {
    const { el, zolt, press, cardShows } = start();
    await cardShows('Mission a-1');
    vi.mocked(zolt.learningCompleteMission).mockResolvedValue({ levelUps: [], evidence: [] });
    press('complete-mission');
    document.querySelector<HTMLElement>(box)?.focus();
    await vi.waitFor(() => expect(el.doneMomentDialog.open).toBe(true));
    expect(document.activeElement).toBe(el.doneMomentDialog.querySelector('h2'));
  },
);

test('a held Enter key does not press the control that replaces the button', async () => {
  const { el, cardShows } = start();
  await cardShows('Mission a-1');
  const control = (action: string) =>
    el.learningNowCard.querySelector<HTMLElement>(`[data-learning-action="${action}"]`);
  control('stop-mission')?.focus();
  await userEvent.keyboard('{Enter>2/}');
  expect(control('keep-mission')).not.toBeNull();
  await userEvent.keyboard('{Enter}');
  expect(control('keep-mission')).toBeNull();
});

test('scrolls to a failed check', async () => {
  const { el, zolt, press, cardShows } = start();
  await cardShows('Mission a-1');
  const body = el.learningNowCard.querySelector('.now-body') as HTMLElement;
  body.style.cssText = 'height: 60px; overflow: auto';
  vi.mocked(zolt.learningRunValidators).mockResolvedValue({
    results: [{ validatorId: 'page', result: 'fail' }],
  });
  press('run-validators');
  await vi.waitFor(() => expect(body.querySelector('.check.is-fail')).not.toBeNull());
  const failed = body.querySelector('.check.is-fail')?.getBoundingClientRect();
  expect(failed?.top).toBeLessThan(body.getBoundingClientRect().bottom);
});

test('the lobby shows no start button before it knows which mission is running', async () => {
  const { el, zolt, view, run } = start();
  const tell = deferAnswer<ActiveMissionView>(zolt.learningGetActive);
  view.openLobby();
  await vi.waitFor(() => expect(zolt.learningGetState).toHaveBeenCalled());
  await new Promise((resolve) => setTimeout(resolve));
  expect(el.lobbyBody.querySelector('.primary')).toBeNull();
  tell(run());
  await vi.waitFor(() => expect(el.lobbyBody.querySelector('.primary')?.textContent).toContain('Resume'));
});

test('one click creates the project, adds the starter and opens the mission, and a second click only shows a message to wait', async () => {
  const steps: string[] = [];
  const note = <Answer>(step: string, answer: Answer) =>
    vi.fn(async () => {
      steps.push(step);
      return answer;
    });
  const onActiveMissionChanged = vi.fn();
  const { el, zolt, main, view, press } = start({
    enterPackFolder: note('look for the folder', 'none' as const),
    startFreshProject: note('make the project', true),
    onActiveMissionChanged,
  });
  main.running = null;
  Object.assign(zolt, {
    learningProvisionTemplate: note('fetch the starter', { status: 'provisioned', files: [] }),
    learningStartMission: note('start', { missionRunId: 'run-9', scaffoldLevel: 'S2' }),
  });
  view.openLobby();
  await vi.waitFor(() => expect(el.lobbyBody.querySelector('.primary')).not.toBeNull());
  press('start-project-mission', el.lobbyBody);
  press('start-project-mission', el.lobbyBody);
  expect(el.learningToast.textContent).toBe('One moment — still working.');
  await vi.waitFor(() => expect([el.lobbyScreen.hidden, el.learningNowCard.hidden]).toEqual([true, false]));
  expect(steps).toEqual(['look for the folder', 'make the project', 'fetch the starter', 'start']);
  expect(onActiveMissionChanged).toHaveBeenLastCalledWith(true, 'Make it jump', 'a-1', false);
  expect(document.activeElement).toBe(el.learningNowCard.querySelector('.now-head'));
});

test('tells the student where the earlier work is kept when a mission is repeated', async () => {
  const { el, zolt, main, view, press } = start({ enterPackFolder: async () => 'here' });
  main.running = null;
  main.learned = { ...main.learned, completedMissionIds: ['a-1'] };
  view.openLobby();
  await vi.waitFor(() => expect(el.lobbyBody.querySelector('.primary')).not.toBeNull());
  press('open-pack-map', el.lobbyBody);
  vi.mocked(zolt.learningStartMission).mockResolvedValue({
    missionRunId: 'run-2',
    scaffoldLevel: 'S2',
    copies: ['earlier-index.html'],
  });
  el.lobbyBody.querySelector<HTMLElement>('[data-replay]')?.click();
  await vi.waitFor(() =>
    expect(el.learningToast.textContent).toContain('in the Files tab, as earlier-index.html.'),
  );
  expect(vi.mocked(zolt.learningStartMission).mock.calls[0]?.[4]).toEqual(['index.html']);
});

test('explains a long wait for the cloud and then shows its result, but nothing after a sign-out', async () => {
  const enterPackFolder = vi.fn();
  const answer = deferAnswer<PackFolderMove>(enterPackFolder);
  const { el, main, view, press } = start({ enterPackFolder });
  main.running = null;
  view.openLobby();
  await vi.waitFor(() => expect(el.lobbyBody.querySelector('.primary')).not.toBeNull());
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const shown = () => el.lobbyScreen.querySelector('.chat-toast')?.textContent;
  press('start-project-mission', el.lobbyBody);
  vi.advanceTimersByTime(3_000);
  expect(shown()).toBeUndefined();
  vi.advanceTimersByTime(30_000);
  expect(shown()).toContain('Waiting for the cloud');
  answer('failed');
  await vi.waitFor(() => expect(shown()).toContain("Couldn't move"));
  vi.advanceTimersByTime(30_000);
  expect(shown()).toContain("Couldn't move"); // the toast stays until the student moves the pointer or types
  dispatchEvent(new PointerEvent('pointermove'));
  vi.advanceTimersByTime(5_000);
  expect(shown()).toBeUndefined();

  press('start-project-mission', el.lobbyBody);
  view.resetForSignOut();
  vi.advanceTimersByTime(30_000);
  expect(shown()).toBeUndefined();
});

test('a mission continues in a new project if its folder is neither on this computer nor in the cloud', async () => {
  const startFreshProject = vi.fn(async () => true);
  const { page, el, zolt, main, press, cardShows } = start({
    enterPackFolder: async () => 'lost',
    startFreshProject,
  });
  await cardShows('Mission a-1');
  if (main.running) main.running.isFolderGone = true;
  happen(page, 'onWorkspaceFilesChanged', undefined);
  await cardShows('folder is gone');
  vi.mocked(zolt.learningProvisionTemplate).mockResolvedValue({ status: 'provisioned', files: [] });
  vi.mocked(zolt.learningStartMission).mockResolvedValue({ missionRunId: 'run-1', scaffoldLevel: 'S2' });
  press('resume-mission');
  await cardShows('Run checks');
  expect(startFreshProject).toHaveBeenCalledExactlyOnceWith('Pack a', 'a', 'a');
  expect(el.learningToast.textContent).toContain('starting in a new one');
});

test('a double click on a project opens its map, but does not start the mission that appears under the pointer', async () => {
  const { el, zolt, main, view } = start();
  main.running = null;
  view.openLobby();
  await vi.waitFor(() => expect(el.lobbyBody.querySelector('[data-project-id="b"]')).not.toBeNull());
  const click = (selector: string, detail: number) =>
    el.lobbyBody
      .querySelector(selector)
      ?.dispatchEvent(new MouseEvent('click', { bubbles: true, cancelable: true, detail }));
  click('[data-project-id="b"]', 1);
  click('.map .primary', 2);
  click('.map .primary', 3);
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect(zolt.learningProvisionTemplate).not.toHaveBeenCalled();
  click('.map .primary', 1);
  await vi.waitFor(() => expect(zolt.learningProvisionTemplate).toHaveBeenCalledWith('b'));
});

test('the lobby button opens the space that it names, not the one seen last', async () => {
  const { el, view, press, cardShows } = start();
  await cardShows('Mission a-1');
  view.openLobby();
  await vi.waitFor(() => expect(el.lobbyBody.querySelector('.primary')).not.toBeNull());
  const shownSpace = () => el.lobbyBody.querySelector('h1')?.textContent;
  press('enter-space', el.lobbyBody);
  expect(shownSpace()).toBe('Studio');
  press('resume-mission', el.lobbyBody);
  el.lobbyTrigger.click();
  expect([el.lobbyTrigger.title, shownSpace()]).toEqual(['Academy', 'Academy']);
});

test('a toast covers no messages, and moves to the preview when that replaces the chat', async () => {
  const { el, press, cardShows } = start();
  await cardShows('Mission a-1');
  press('ask-hint');
  const shown = () => [...document.querySelectorAll('.chat-toast')].find((line) => line.checkVisibility());
  await vi.waitFor(() => expect(shown()?.textContent).toContain('hint'));
  const { top = 0 } = shown()?.getBoundingClientRect() ?? {};
  expect(top).toBeGreaterThanOrEqual(el.messages.getBoundingClientRect().bottom);
  el.chatColumn.hidden = true;
  el.previewPane.hidden = false;
  await vi.waitFor(() => expect(el.previewPane.contains(shown() ?? null)).toBe(true));
});

test('the focus stays in the lobby when a mission is stopped there', async () => {
  const { el, view, press, cardShows } = start();
  await cardShows('Mission a-1');
  view.openLobby();
  await vi.waitFor(() => expect(el.lobbyBody.querySelector('.primary')).not.toBeNull());
  press('stop-mission', el.lobbyBody);
  press('abandon-mission', el.lobbyBody);
  await vi.waitFor(() => expect(el.lobbyBody.querySelector('.stop-confirm')).toBeNull());
  expect(document.activeElement).toBe(el.lobbyBody.querySelector('.hero h2'));
});

test.each<[string, { scope: string; packId: string | null }, boolean]>([
  ['its own folder', { scope: '/p/a', packId: 'a' }, false],
  ['another pack’s folder', { scope: '/p/b', packId: 'b' }, true],
  ['a folder of no pack', { scope: '/p/c', packId: null }, true],
  ['the folder of a pack that had another name', { scope: '/p/old', packId: 'old' }, false],
  ['the free folder', { scope: '/p/free', packId: null }, false],
])('a mission that runs in %s is closed there: %s', async (_, scope, isClosed) => {
  const { el, zolt, main, view } = start();
  Object.assign(main.scope, scope);
  await view.syncActive();
  expect([el.learningNowCard.hidden, vi.mocked(zolt.learningAbandonMission).mock.calls.length === 1]).toEqual(
    [isClosed, isClosed],
  );
});

test('archives the earlier work if the start of a mission was interrupted', async () => {
  const { zolt, main, view, run } = start();
  main.running = run(pack.missions[2], 'run-3');
  await view.syncActive();
  await view.syncActive();
  expect(zolt.learningArchive).toHaveBeenCalledExactlyOnceWith('first', ['index.html'], 'run-3');
});

test('does not show unknown progress as zero, and requests the progress until it arrives', async () => {
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  const { el, zolt, main, view } = start();
  main.running = null;
  main.learned = { ...main.learned, stale: true };
  view.openLobby();
  await vi.waitFor(() => expect(zolt.learningGetState).toHaveBeenLastCalledWith(true));
  for (const place of [el.lobbyBody, el.learningMapBody]) {
    expect(place.textContent).toContain("Can't load your progress yet");
  }
  const asked = vi.mocked(zolt.learningGetState).mock.calls.length;
  main.learned = { ...main.learned, completedMissionIds: ['a-1'], stale: undefined } as never;
  await vi.advanceTimersByTimeAsync(15_000);
  expect(zolt.learningGetState).toHaveBeenCalledTimes(asked + 1);
  await vi.waitFor(() => expect(el.lobbyBody.textContent).toContain('1/3'));
});

test.each([
  [{}, "once you're back online"],
  [{ reason: 'assessment_in_progress' }, 'A check is in progress'],
  [{ reason: 'sign_in_ended' }, 'Sign in again with the button in the chat'],
  [{ reason: 'learning_timeout' }, 'slow to respond'],
])('explains why work could not be judged, and lets the student hand it in again: %j', async (why, words) => {
  const { el, zolt, press, cardShows } = start();
  await cardShows('Mission a-1');
  vi.mocked(zolt.learningCompleteMission).mockResolvedValue({
    status: 'assess_unavailable',
    results: [{ validatorId: 'page', result: 'pass' }],
    ...why,
  });
  press('complete-mission');
  await vi.waitFor(() => expect(el.learningToast.textContent).toContain(words));
  expect(el.learningNowCard.querySelector('.primary')?.textContent).toContain('Complete mission');
});

test("a turn that changed files shows the student's work instead of the lesson, and updates the answer box", async () => {
  const showWork = vi.fn();
  const { page, el, main, view, press, cardShows } = start({ showWork, currentPaneTab: () => 'lesson' });
  await cardShows('My wish');
  view.collapseNowCard();
  view.noteTurnCompleted('c');
  const lesson = document.body.appendChild(document.createElement('iframe'));
  lesson.focus(); // the student is using the lesson
  view.collapseNowCard();
  happen(page, 'onWorkspaceFilesChanged', undefined);
  view.noteTurnCompleted('c');
  expect(showWork).not.toHaveBeenCalled();

  lesson.blur();
  view.collapseNowCard();
  main.answerFile = 'Tidied by the agent\n';
  happen(page, 'onWorkspaceFilesChanged', undefined);
  view.noteTurnCompleted('c');
  expect(showWork).toHaveBeenCalledOnce();
  press('toggle-now-card');
  await vi.waitFor(() =>
    expect(el.learningNowCard.querySelector('textarea')?.value).toBe('Tidied by the agent'),
  );
});

test('gives at most three hints while the check results stay the same', async () => {
  const { el, zolt, press, cardShows } = start();
  await cardShows('Mission a-1');
  for (const hint of ['One', 'Two', 'Three']) {
    vi.mocked(zolt.learningHint).mockResolvedValue({ hint });
    press('ask-hint');
    await cardShows(hint);
  }
  expect(el.learningNowCard.textContent).toContain('No more hints');
  press('ask-hint');
  expect(vi.mocked(zolt.learningHint).mock.calls.map(([, attempt]) => attempt)).toEqual([1, 2, 3]);
});

test('drops a result that arrives after a sign-out', async () => {
  const { el, zolt, view, press, cardShows } = start({ enterPackFolder: async () => 'here' });
  await cardShows('Mission a-1');
  vi.mocked(zolt.learningRunValidators).mockResolvedValue({ results: [] });
  press('run-validators');
  await vi.waitFor(() => expect(el.learningToast.textContent).toBe('0 of 1 checks passed.'));
  const complete = deferAnswer<CompleteMissionResult>(zolt.learningCompleteMission);
  press('complete-mission');
  await vi.waitFor(() => expect(zolt.learningCompleteMission).toHaveBeenCalled());
  view.resetForSignOut();
  complete({ levelUps: [], evidence: [] });
  await new Promise((resolve) => setTimeout(resolve));
  expect([el.doneMomentDialog.open, el.learningNowCard.hidden, el.learningToast.textContent]).toEqual([
    false,
    true,
    '',
  ]);
});

test('opens the work in the folder of the finished mission, even if the student has left it', async () => {
  const enterPackFolder = vi.fn(async () => 'moved' as const);
  const showGame = vi.fn(() => expect(enterPackFolder).toHaveBeenCalledExactlyOnceWith('a'));
  const { el, zolt, main, press, cardShows } = start({ enterPackFolder, showGame });
  await cardShows('Mission a-1');
  vi.mocked(zolt.learningCompleteMission).mockResolvedValue({ levelUps: [], evidence: [] });
  press('complete-mission');
  Object.assign(main.scope, { scope: '/p/b', packId: 'b' });
  await vi.waitFor(() => expect(el.doneMomentDialog.open).toBe(true));
  press('show-game', el.doneMomentDialog);
  await vi.waitFor(() => expect(showGame).toHaveBeenCalledOnce());
});

test('completing a mission does not end another one that the student has opened meanwhile', async () => {
  const { el, zolt, main, view, run, press, cardShows } = start();
  await cardShows('Mission a-1');
  const complete = deferAnswer<CompleteMissionResult>(zolt.learningCompleteMission);
  press('complete-mission');
  await vi.waitFor(() => expect(zolt.learningCompleteMission).toHaveBeenCalled());
  main.running = run(other.missions[0], 'run-2');
  Object.assign(main.scope, { scope: '/p/b', packId: 'b' });
  await view.syncActive();
  complete({ levelUps: [], evidence: [] });
  await vi.waitFor(() => expect(el.learningToast.textContent).toContain('Mission complete!'));
  expect([el.learningNowCard.textContent?.includes('Mission b-1'), el.doneMomentDialog.open]).toEqual([
    true,
    false,
  ]);
});
