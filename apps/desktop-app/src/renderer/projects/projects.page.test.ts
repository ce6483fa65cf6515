import { failureError } from '@zolt/agent-protocol/failures';
import type { ImportFolderResult } from '@zolt/agent-runtime/protocol/projects';
import type { SyncStatusPayload } from '@zolt/agent-runtime/sync/records';
import { expect, test, vi } from 'vitest';
import { page as browserPage, userEvent } from 'vitest/browser';
import type { Bridge } from '../../window-bridge/bridge';
import { createTestPage, happen, install } from '../testing/test-page';

const HOME = '/home/me/projects';
const CAT = { slug: 'cat', name: 'Cat', projectId: 'p-cat', folderPath: `${HOME}/cat` };
const DOG = { slug: 'dog', name: 'Dog', projectId: 'p-dog', folderPath: `${HOME}/dog` };
const FISH = { id: 'p-fish', slug: 'fish', name: 'Fish' };

const PUBLISHED = {
  url: 'https://x/',
  absoluteUrl: 'https://cat-2.apps.example/',
  shortShareId: 'cat-2',
  revision: 3,
  sizeBytes: 1536,
  fileCount: 2,
  deployedAt: '',
  outputDir: '',
  candidates: ['', 'dist'],
};

const statusOf = (given: Partial<SyncStatusPayload>): SyncStatusPayload => ({
  kind: 'idle',
  projectId: CAT.projectId,
  projectName: CAT.name,
  folderPath: CAT.folderPath,
  updatedAt: 0,
  ...given,
});

/** A signed-in student who has "Cat" open, and a main process that moves the agent. */
async function setUp(zolt: Partial<Bridge> = {}) {
  let active: typeof CAT | null = CAT;
  const page = createTestPage({
    zolt: {
      getAuthState: async () => ({ signedIn: true, source: 'dev' }),
      getHydratedHistory: vi.fn(async () => null),
      getActiveSyncProject: async () => active,
      setActiveSyncProject: vi.fn(async (id) => {
        active = [CAT, DOG].find(({ projectId }) => projectId === id) ?? null;
      }),
      listLocalSyncProjects: async () => [CAT, DOG, { ...CAT, folderPath: `${HOME}/copy` }],
      listRemoteSyncProjects: async () => [FISH, { ...FISH, id: DOG.projectId }] as never,
      listConversations: async () => [],
      conversationScopeInfo: async () => ({
        scope: active?.folderPath ?? `${HOME}/default`,
        freeRoot: `${HOME}/default`,
        kind: 'free',
        packId: null,
      }),
      ...zolt,
    },
  });
  const NAMES = [
    'place',
    'column',
    'history',
    'navigation',
    'sidebar',
    'composer',
    'project',
    'projectMoves',
  ] as const;
  for (const name of [...NAMES, 'projectPicker', 'newProject', 'publish'] as const) install(page, name);
  for (const name of ['conversation', 'view'] as const) install(page, name);
  await install(page, 'session').main();
  await vi.waitFor(() => expect(page.place.project?.id).toBe(CAT.projectId));
  const { el } = page;
  const rows = () => [...el.projectPickerList.querySelectorAll('button')];
  const titleOf = (row: HTMLElement) => row.querySelector('.row-title')?.textContent;
  return {
    page,
    el,
    /** Moves the agent without a request by the page. */
    moveAgent(project: typeof CAT | null) {
      active = project;
      const { name: projectName = null, projectId = null, folderPath = null } = project ?? {};
      const kind = project ? 'idle' : 'detached';
      const detail = project && { detail: project.folderPath };
      happen(page, 'onSyncStatusChanged', statusOf({ kind, projectId, projectName, folderPath, ...detail }));
    },
    shown: () => [el.activeProject.textContent, el.syncStatus.textContent, el.syncPushBtn.disabled],
    errors: () => [...el.messages.querySelectorAll('.error-line')].map(({ textContent }) => textContent),
    rows: () => rows().map((row) => [titleOf(row), row.ariaCurrent === 'true']),
    async choose(title: string) {
      el.projectSwitchBtn.click();
      const find = () => rows().find((row) => titleOf(row) === title);
      await vi.waitFor(() => expect(find()).toBeTruthy());
      find()?.click();
    },
  };
}

test('the menu shows the status of the open project, and ignores that of other projects', async () => {
  const { page, moveAgent, shown } = await setUp();
  expect(shown()).toEqual(['Cat', 'Synced', false]);
  happen(
    page,
    'onSyncStatusChanged',
    statusOf({ kind: 'error', error: { message: '{}', status: 503, failure: { code: 'serviceTrouble' } } }),
  );
  expect(shown()).toEqual([
    'Cat',
    'Sync error: Zolt is having problems right now. Try again in a moment. (HTTP 503)',
    false,
  ]);
  const message = 'network_unreachable: fetch failed';
  happen(
    page,
    'onSyncStatusChanged',
    statusOf({ kind: 'offline', error: { message, failure: { code: 'unreachable' } } }),
  );
  expect(shown()[1]).toBe("Offline: Can't reach Zolt. Check your internet connection and try again.");
  const background = statusOf({ projectId: 'p-dog', projectName: null, folderPath: null });
  happen(page, 'onSyncStatusChanged', background);
  expect(shown()[1]).toMatch(/^Offline/);

  moveAgent(null);
  const reason = 'This project is not connected to the cloud';
  await vi.waitFor(() => expect(shown()).toEqual(['Free studio', `Not synced: ${reason}`, true]));
  expect(page.el.syncPublishBtn.title).toBe(reason);
  happen(page, 'onSyncStatusChanged', background);
  expect(shown()[1]).toBe(`Not synced: ${reason}`);

  moveAgent(CAT);
  happen(page, 'onSyncStatusChanged', background);
  await vi.waitFor(() => expect(shown()).toEqual(['Cat', 'Synced', false]));
});

test('the page follows the agent to another project and shows the conversation there', async () => {
  const { page, moveAgent, shown } = await setUp();
  const { getHydratedHistory } = page.zolt;
  moveAgent(CAT);
  await page.place.follow();
  expect(getHydratedHistory).toHaveBeenCalledTimes(1);
  moveAgent(DOG);
  await vi.waitFor(() => expect(shown()).toEqual(['Dog', 'Synced', false]));
  expect(getHydratedHistory).toHaveBeenCalledTimes(2);
});

test('shows the progress of a push to the cloud, and explains a failure to the student', async () => {
  const unreachable = failureError('network_unreachable: fetch failed — read ECONNRESET', 'unreachable');
  const pushSync = vi.fn(async () => 'conflict' as const).mockRejectedValueOnce(unreachable);
  const { el, shown, errors } = await setUp({ pushSync });
  el.syncPushBtn.click();
  expect(shown()).toEqual(['Cat', 'Syncing…', true]);
  await vi.waitFor(() =>
    expect(errors()).toEqual([
      "Push failed: Can't reach Zolt. Check your internet connection and try again.",
    ]),
  );
  expect(shown()).toEqual([
    'Cat',
    "Sync error: Can't reach Zolt. Check your internet connection and try again.",
    false,
  ]);
  el.syncPushBtn.click();
  await vi.waitFor(() => expect(shown()).toEqual(['Cat', 'Conflict — awaiting decision', false]));
});

test('the picker lists each project once and says which one is open', async () => {
  const { el, rows } = await setUp();
  el.projectSwitchBtn.click();
  expect(el.projectPickerList.ariaBusy).toBe('true');
  await vi.waitFor(() => expect(el.projectPickerList.ariaBusy).toBe('false'));
  expect(rows()).toEqual([
    ['+ New project', false],
    ['Free studio', false],
    ['Cat', true],
    ['Dog', false],
    ['Fish', false],
  ]);
});

test('the picker lists the last known cloud projects while offline, and says that there may be more', async () => {
  const listRemoteSyncProjects = vi.fn(async () => [FISH] as never);
  listRemoteSyncProjects.mockRejectedValueOnce(new Error('offline'));
  const { el } = await setUp({ listRemoteSyncProjects, listLocalSyncProjects: async () => [] });
  const open = async () => {
    el.projectSwitchBtn.click();
    await vi.waitFor(() => expect(el.projectPickerList.ariaBusy).toBe('false'));
    return [...el.projectPickerList.children].slice(2).map(({ textContent }) => textContent);
  };
  const note = expect.stringMatching(/^Can't load your cloud projects/);
  const fish = expect.stringMatching(/^Fish/);
  expect(await open()).toEqual([note]);
  expect(await open()).toEqual([fish]);
  listRemoteSyncProjects.mockRejectedValueOnce(new Error('offline'));
  expect(await open()).toEqual([fish, note]);
});

test('lists and opens folders without a cloud project, too', async () => {
  const local = { slug: 'mine', name: 'mine', projectId: null, folderPath: `${HOME}/mine` };
  const free = { ...local, name: 'default', folderPath: `${HOME}/default` };
  const importLocalFolder = vi.fn<Bridge['importLocalFolder']>(async () => ({ status: 'cancelled' }));
  const { page, rows, choose } = await setUp({
    importLocalFolder,
    listLocalSyncProjects: async () => [CAT, free, local],
    listRemoteSyncProjects: async () => [],
  });
  await choose('mine');
  expect(rows().slice(2)).toEqual([
    ['Cat', true],
    ['mine', false],
  ]);
  await vi.waitFor(() => expect(importLocalFolder.mock.calls).toEqual([[local.folderPath]]));
  expect(await page.projectMoves.switchToFolderOf(local.folderPath)).toBe(true);
  expect(importLocalFolder).toHaveBeenCalledTimes(2);
});

test('lists local projects before the cloud answers, and the end of an earlier switch does not close the new list', async () => {
  let arrive = () => {};
  const { el, page, choose, rows, moveAgent } = await setUp({
    listRemoteSyncProjects: () => new Promise(() => {}),
    setActiveSyncProject: vi.fn(() => new Promise<void>((resolve) => (arrive = resolve))),
  });
  await choose('Dog');
  el.projectPickerDialog.close();
  void page.projectPicker.openProjectPicker();
  await vi.waitFor(() => expect(rows().length).toBeGreaterThan(2));
  moveAgent(DOG);
  arrive();
  await vi.waitFor(() => expect(page.view.initialHydrationReady).toBe(true));
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(el.projectPickerDialog.open).toBe(true);
});

test('the open project can be chosen again when its folder is gone', async () => {
  const openSyncProject = vi.fn(async () => ({ ...CAT, slug: 'cat' }));
  const { el, rows, choose } = await setUp({
    openSyncProject,
    listLocalSyncProjects: async () => [],
    listRemoteSyncProjects: async () => [{ ...FISH, id: CAT.projectId, name: 'Cat' }] as never,
  });
  await choose('Cat');
  expect(rows().at(-1)).toEqual(['Cat', false]);
  await vi.waitFor(() => expect(el.projectPickerDialog.open).toBe(false));
  expect(openSyncProject).toHaveBeenCalledWith(CAT.projectId);
});

test('switches to the chosen project, and stays in the open one if that fails', async () => {
  const { page, el, shown, errors, choose } = await setUp();
  const setActiveSyncProject = vi.mocked(page.zolt.setActiveSyncProject);
  await choose('Dog');
  await vi.waitFor(() => expect(el.projectPickerDialog.open).toBe(false));
  expect([shown()[0], setActiveSyncProject.mock.calls]).toEqual(['Dog', [['p-dog']]]);

  setActiveSyncProject.mockRejectedValueOnce(failureError('project_not_owned', 'folderGone'));
  await choose('Free studio');
  await vi.waitFor(() =>
    expect(errors()).toEqual([
      expect.stringMatching(/^Failed to switch project: Zolt can't find the project's folder/),
    ]),
  );
  expect([shown()[0], page.view.initialHydrationReady]).toEqual(['Dog', true]);

  await choose('Free studio');
  await vi.waitFor(() => expect(shown()[0]).toBe('Free studio'));
  expect(page.place.folder).toBe(`${HOME}/default`);
});

test('opens a conversation in its own folder, unless the student opens another one meanwhile', async () => {
  const history = (conversationId: string) => ({ conversationId, title: conversationId, messages: [] });
  const row = (clientId: string, scope: string) => ({
    clientId,
    serverId: clientId,
    title: clientId,
    lastSeenAt: '',
    scope,
  });
  const finished: ((projects: (typeof CAT)[]) => void)[] = [];
  const { page, errors } = await setUp({
    listConversations: async () => [
      row('in-dog', DOG.folderPath),
      row('in-cat', CAT.folderPath),
      row('lost', '/gone'),
    ],
    switchConversation: vi.fn(async (id: string) => history(id)),
    listLocalSyncProjects: () => new Promise((resolve) => finished.push(resolve)),
  });
  await page.sidebar.loadConversationList();
  const open = (title: string) =>
    [...page.el.conversationList.querySelectorAll<HTMLButtonElement>('.list-row')]
      .find((button) => button.title === title)
      ?.click();

  open('in-dog');
  await vi.waitFor(() => expect(finished).toHaveLength(1));
  open('in-cat');
  finished.pop()?.([CAT, DOG]);
  await vi.waitFor(() => expect(page.conversation.activeClientId).toBe('in-cat'));
  expect([vi.mocked(page.zolt.setActiveSyncProject).mock.calls, errors()]).toEqual([[], []]);

  open('in-dog');
  await vi.waitFor(() => expect(finished).toHaveLength(1));
  finished.pop()?.([CAT, DOG]);
  await vi.waitFor(() => expect(page.conversation.activeClientId).toBe('in-dog'));
  expect(page.place.project?.id).toBe(DOG.projectId);

  open('lost');
  await vi.waitFor(() => expect(finished).toHaveLength(1));
  finished.pop()?.([CAT, DOG]);
  await vi.waitFor(() => expect(errors()).toEqual([page.t('conv.scope.openElsewhereFailed')]));
});

test('a new project needs a name with a letter or a digit', async () => {
  const createSyncProject = vi.fn(async () => ({ projectId: 'p-new', slug: 'x', folderPath: `${HOME}/x` }));
  const { el, errors } = await setUp({ createSyncProject });
  const name = (text: string) => {
    if (!el.newProjectDialog.open) el.syncNewBtn.click();
    el.newProjectName.value = text;
    el.newProjectForm.requestSubmit();
  };
  name('  ');
  expect([el.newProjectDialog.open, document.activeElement]).toEqual([true, el.newProjectName]);
  name('!!');
  await vi.waitFor(() => expect(errors()).toEqual(['Project name must include a letter or number.']));
  el.syncNewBtn.click();
  el.newProjectCancel.click();
  expect(createSyncProject).not.toHaveBeenCalled();
  name(' My cats ');
  const request = { name: 'My cats', slug: 'my-cats', template: 'dynamic', visibility: 'shared' };
  await vi.waitFor(() => expect(createSyncProject.mock.calls).toEqual([[request]]));
});

test('gives a course project the first free name, and claims its folder for the pack', async () => {
  const createSyncProject = vi.fn(async () => ({ projectId: 'p-new', slug: 'x', folderPath: `${HOME}/x` }));
  const { page } = await setUp({
    createSyncProject,
    listLocalSyncProjects: async () => [CAT, { ...DOG, name: 'Cat 2' }],
  });
  await page.newProject.openFreshProject('Cat', 'cat-pack', 'cat-pack');
  const request = { name: 'Cat 3', slug: 'cat-pack-3', template: 'dynamic', visibility: 'shared' };
  expect(createSyncProject).toHaveBeenCalledWith(request);
  expect(page.zolt.learningClaimPackFolder).toHaveBeenCalledWith('cat-pack', `${HOME}/x`);
});

test.each(['New project', 'Switch project', 'Open folder', 'Skill library', 'New chat', 'the list of chats'])(
  'after %s, the message box has the focus',
  async (way) => {
    const row = { clientId: 'c1', serverId: 'c1', title: 'Cats', lastSeenAt: '', scope: CAT.folderPath };
    const { page, el, choose } = await setUp({
      createSyncProject: async () => ({ projectId: 'p-new', slug: 'x', folderPath: `${HOME}/x` }),
      importLocalFolder: async () => ({ status: 'opened', workspaceRoot: `${HOME}/x` }),
      listConversations: async () => [row],
    });
    await page.sidebar.loadConversationList();
    el.chatScreen.hidden = false;
    el.activeProject.focus(); // a closed menu leaves the focus on its button
    if (way === 'New project') {
      el.syncNewBtn.click();
      el.newProjectName.value = 'Fish';
      el.newProjectForm.requestSubmit();
    } else if (way === 'Switch project') await choose('Dog');
    else if (way === 'Open folder') el.openFolderBtn.click();
    else if (way === 'Skill library') {
      install(page, 'skills');
      el.skillLibraryBtn.click();
      el.skillLibraryDialog.close();
    } else if (way === 'New chat') el.newConversationBtn.click();
    else el.conversationList.querySelector('button')?.click();
    await vi.waitFor(() => expect(document.activeElement).toBe(el.input));
  },
);

test('cancelling the choice of a folder changes nothing', async () => {
  const { page, el, shown } = await setUp({ importLocalFolder: async () => ({ status: 'cancelled' }) });
  el.chatScreen.hidden = false;
  el.activeProject.focus(); // a closed menu leaves the focus on its button
  el.openFolderBtn.click();
  expect(el.openFolderBtn.disabled).toBe(true);
  await vi.waitFor(() => expect(el.openFolderBtn.disabled).toBe(false));
  expect([shown()[0], page.view.initialHydrationReady]).toEqual(['Cat', true]);
  expect(page.zolt.getHydratedHistory).toHaveBeenCalledTimes(1);
  expect(document.activeElement).toBe(el.input);
});

test('follows the agent to another folder even if the student has done something else meanwhile', async () => {
  const imports: ((answer: ImportFolderResult) => void)[] = [];
  const { page, el, moveAgent } = await setUp({
    importLocalFolder: () => new Promise((resolve) => imports.push(resolve)),
    newConversation: async () => ({ conversationId: 'new', title: '', messages: [] }),
  });
  const { getHydratedHistory } = page.zolt;
  const startImport = async () => {
    el.openFolderBtn.click();
    await vi.waitFor(() => expect(imports).toHaveLength(1));
  };
  await startImport();
  el.newConversationBtn.click();
  await vi.waitFor(() => expect(page.conversation.activeClientId).toBe('new'));
  imports.pop()?.({ status: 'opened', workspaceRoot: DOG.folderPath });
  await vi.waitFor(() => expect(getHydratedHistory).toHaveBeenCalledTimes(2));

  await vi.waitFor(() => expect(el.openFolderBtn.disabled).toBe(false));
  await startImport();
  moveAgent(DOG);
  await vi.waitFor(() => expect(page.place.project?.id).toBe(DOG.projectId));
  imports.pop()?.({ status: 'cancelled' });
  await vi.waitFor(() => expect(getHydratedHistory).toHaveBeenCalledTimes(3));
});

test.each<[string, 'syncPushBtn' | 'syncPublishBtn', () => Promise<never>]>([
  ['saving', 'syncPushBtn', () => Promise.reject(new Error('too big'))],
  ['publishing', 'syncPublishBtn', () => Promise.reject(new Error('no site'))],
  ['publishing with success', 'syncPublishBtn', async () => PUBLISHED as never],
])('the next student sees nothing of the previous student’s %s', async (_, button, answer) => {
  let end = () => {};
  const until = new Promise<void>((resolve) => (end = resolve));
  const work = () => until.then(answer);
  const { page, el, shown } = await setUp({ pushSync: work, publishSync: work });
  el[button].click();
  happen(page, 'onAuthStateChanged', { signedIn: false, source: 'none' });
  happen(page, 'onAuthStateChanged', { signedIn: true, source: 'real' });
  end();
  await vi.waitFor(() => expect(shown()).toEqual(['Cat', 'Synced', false]));
  expect(el.messages.querySelector('.error-line, .info-message')).toBeNull();
});

test('removes the progress of a publish by the agent when the turn has ended', async () => {
  const { page, shown } = await setUp();
  happen(page, 'onSyncStatusChanged', statusOf({ kind: 'syncing', detail: 'Building…' }));
  expect(shown()[1]).toBe('Syncing…: Building…');
  page.tell('turnEnded');
  expect(shown()[1]).toBe('Synced');
});

test('announces the start and the end of a sync while the menu is open, but not each file', async () => {
  const { page, el } = await setUp();
  el.activeProject.click();
  const say = vi.mocked(page.announcer.say).mockClear();
  const steps = ['a.png', 'b.png', 'c.png'].map((detail) => statusOf({ kind: 'syncing', detail }));
  for (const status of [...steps, statusOf({})]) happen(page, 'onSyncStatusChanged', status);
  expect(say.mock.calls.flat()).toEqual([expect.stringContaining('a.png'), 'Synced']);
});

test('the closed menu shows that a file could not be synced, and which one', async () => {
  const { page, el } = await setUp();
  const mark = () => el.activeProject.dataset.trouble;
  const failure = { code: 'fileTooLargeForCloud', file: 'film.mp4' } as const;
  const error = { message: 'payload_too_large', failure };
  happen(page, 'onSyncStatusChanged', statusOf({ kind: 'error', error }));
  expect([mark(), el.activeProject.title]).toEqual([
    'error',
    expect.stringContaining('film.mp4 is too large for the cloud.'),
  ]);
  happen(page, 'onSyncStatusChanged', statusOf({ kind: 'syncing', detail: 'Uploading…' }));
  expect(mark()).toBe('error');
  happen(page, 'onSyncStatusChanged', statusOf({ detail: 'Deployed (r1)' })); // published without that file
  expect(mark()).toBe('error');
  happen(page, 'onSyncStatusChanged', statusOf({}));
  expect(mark()).toBe('');
});

test('a running publish can be stopped without an error, but not by the double click that started it', async () => {
  let fail = (_: Error) => {};
  const publishSync = () => new Promise<never>((_, reject) => (fail = reject));
  const stopPublishing = vi.fn(async () => {
    fail(failureError('publish_stopped', { code: 'publishStopped' }));
    return true;
  });
  const { el, errors } = await setUp({ publishSync, stopPublishing });
  expect(el.stopPublishBtn.hidden).toBe(true);
  el.syncPublishBtn.click();
  expect(el.stopPublishBtn.hidden).toBe(false);
  el.stopPublishBtn.dispatchEvent(new MouseEvent('click', { detail: 2, bubbles: true }));
  expect(stopPublishing).not.toHaveBeenCalled();
  el.stopPublishBtn.click();
  await vi.waitFor(() => expect(el.messages.textContent).toContain('Publishing was cancelled.'));
  expect([errors(), el.stopPublishBtn.hidden]).toEqual([[], true]);
});

test('publishing shows the URL of the site, and offers other folders to publish', async () => {
  const publishSync = vi
    .fn<Bridge['publishSync']>()
    .mockRejectedValue(failureError('empty_output', 'nothingToPublish'));
  const { page, el, moveAgent, shown, errors } = await setUp({ publishSync });
  el.activeProject.click();
  el.chatScreen.hidden = false;
  el.syncPublishBtn.focus();
  el.deployNameInput.value = 'Cat!';
  el.syncPublishBtn.click();
  el.syncPublishBtn.blur(); // the browser removes the focus from a disabled button a moment later
  expect(shown()[1]).toBe('Syncing…: Preparing deploy…');
  happen(page, 'onSyncStatusChanged', statusOf({ kind: 'syncing' }));
  expect(el.syncPublishBtn.disabled).toBe(true);
  await vi.waitFor(() =>
    expect(errors()).toEqual(["Publish failed: There's nothing to publish yet. Make something first."]),
  );
  expect([shown()[1], el.syncPublishBtn.disabled]).toEqual(['Synced', false]);
  expect(el.projectPopover.hidden).toBe(true); // the menu would cover the message
  expect(document.activeElement).toBe(el.input);

  publishSync.mockResolvedValue(PUBLISHED);
  el.syncPublishBtn.click();
  const messages = () => [...el.messages.querySelectorAll<HTMLElement>('.info-message')];
  await vi.waitFor(() => expect(messages()).toHaveLength(1));
  expect(messages()[0]?.textContent).toContain(
    "'cat' was taken, so deployed as cat-2 · Deployed · 2 files · 2KB",
  );
  expect(messages()[0]?.querySelector('a')?.href).toBe(PUBLISHED.absoluteUrl);
  expect([el.deployNameInput.value, shown()[1]]).toEqual(['cat-2', 'Synced: Deployed r3']);

  const others = messages()[0]?.querySelectorAll('button');
  expect([...(others ?? [])].map(({ textContent }) => textContent)).toEqual(['dist']);
  others?.[0]?.click();
  await vi.waitFor(() => expect(messages()).toHaveLength(2));
  expect(publishSync).toHaveBeenLastCalledWith({ subdomain: 'cat-2', outputSubdir: 'dist' });

  publishSync.mockImplementation(async () => {
    moveAgent(DOG);
    await vi.waitFor(() => expect(page.place.project?.id).toBe(DOG.projectId));
    return PUBLISHED;
  });
  el.syncPublishBtn.click();
  await vi.waitFor(() => expect(messages().at(-1)?.textContent).toMatch(/^Cat · Deployed · 2 files/));
  expect(messages().at(-1)?.querySelector('button')).toBeNull();
  expect(el.deployNameInput.value).toBe('');
});

test('the project menu links to the project’s site without moving other items, and never to another project’s site', async () => {
  const { el, page, moveAgent } = await setUp({ findPublishedSite: async () => PUBLISHED.absoluteUrl });
  el.chatScreen.hidden = false;
  const places = () =>
    [...el.projectPopover.querySelectorAll('button')].map((entry) => entry.getBoundingClientRect().top);
  const link = () => (el.siteAddress.hidden ? undefined : el.siteAddress.querySelector('a')?.href);
  expect(link()).toBeUndefined();
  el.activeProject.click();
  const before = places();
  await vi.waitFor(() => expect(link()).toBe(PUBLISHED.absoluteUrl));
  expect([before.some((top) => top > 0), places()]).toEqual([true, before]);
  moveAgent(DOG);
  await vi.waitFor(() => expect(page.place.project?.id).toBe(DOG.projectId));
  expect(link()).toBeUndefined();
});

test('asks before files from the cloud replace changes that exist only on this computer', async () => {
  const pullSync = vi.fn(async () => {});
  const edits = [['story.txt'], ['story.txt'], []];
  const { el, shown } = await setUp({ pullSync, findReplacedSyncEdits: async () => edits.shift() ?? [] });
  for (const [answer, pulls] of [
    ['Cancel', 0],
    ['Get from cloud', 1],
    [undefined, 2],
  ] as const) {
    el.syncPullBtn.click();
    const question = browserPage.getByRole('alertdialog', { name: /story\.txt/ });
    if (answer) await userEvent.click(question.getByRole('button', { name: answer }));
    await vi.waitFor(() => expect(el.syncPullBtn.disabled).toBe(false));
    expect([pullSync.mock.calls.length, shown()[1]]).toEqual([pulls, 'Synced']);
  }
});

test.each(['focus', 'online'])(
  'looks for newer work from other computers when the student returns: %s event',
  async (sign) => {
    const { page } = await setUp();
    dispatchEvent(new Event(sign));
    expect(page.zolt.lookForNewerSyncWork).toHaveBeenCalledOnce();
  },
);
