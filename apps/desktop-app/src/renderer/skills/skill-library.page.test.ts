import { failureError } from '@zolt/agent-protocol/failures';
import type { SkillActionResult, SkillLibraryView } from '@zolt/agent-runtime/protocol/skills';
import { expect, it, vi } from 'vitest';
import { createTestPage, install } from '../testing/test-page';

const maps = { name: 'maps', description: '<b>Draws</b> maps.', whenToUse: 'On a trip' };
const view: SkillLibraryView = {
  workspaceKey: '/a',
  alwaysOn: [{ name: 'zolt-platform', description: 'Connects.' }],
  installed: [
    { name: 'quiz', description: 'Asks.', version: 1, updateAvailable: true },
    { name: 'own', description: 'Mine.' },
  ],
  library: [{ ...maps, version: 3 }],
};

async function open() {
  const page = createTestPage();
  vi.mocked(page.zolt.skillLibGet).mockResolvedValue(view);
  const library = install(page, 'skills');
  page.el.skillLibraryBtn.click();
  await vi.waitFor(() => expect(page.el.skillLibraryDialog.querySelector('.skill-card')).not.toBeNull());
  const card = (name: string) =>
    page.el.skillLibraryDialog.querySelector(`[data-skill="${name}"]`) as HTMLElement;
  const buttons = (name: string) => [...card(name).querySelectorAll<HTMLButtonElement>('.skill-action')];
  return { page, el: page.el, zolt: page.zolt, library, card, buttons };
}

/** Returns a promise that the test resolves with `answer`. */
function createDeferred<T>() {
  let answer = (_: T) => {};
  const promise = new Promise<T>((resolve) => {
    answer = resolve;
  });
  return { promise, answer };
}

it('shows each skill as plain text, with the possible actions', async () => {
  const { el, card, buttons } = await open();
  const labels = (name: string) => buttons(name).map(({ textContent }) => textContent);
  expect(['zolt-platform', 'quiz', 'own', 'maps'].map(labels)).toEqual([
    [],
    ['Update', 'Remove'],
    ['Remove'],
    ['Add'],
  ]);
  expect([el.skillAlwaysOnCount, el.skillInstalledCount].map(({ textContent }) => textContent)).toEqual([
    '1',
    '2',
  ]);
  expect(card('own').textContent).toContain('Local copy');
  expect(card('quiz').querySelector('[role="img"]')?.ariaLabel).toBe('Update available');
  expect([card('maps').textContent, card('maps').querySelector('b')]).toEqual([
    expect.stringContaining('<b>Draws</b> maps.'),
    null,
  ]);
});

it('runs one change at a time, and keeps expanded details open', async () => {
  const { el, zolt, card, buttons } = await open();
  const adding = createDeferred<SkillActionResult>();
  vi.mocked(zolt.skillLibInstall).mockReturnValue(adding.promise);
  card('quiz').querySelector('button')?.click();
  buttons('maps')[0]?.focus();
  buttons('maps')[0]?.click();
  expect([el.skillImportFolder.disabled, buttons('own')[0]?.disabled]).toEqual([true, true]);
  expect(zolt.skillLibInstall).toHaveBeenCalledWith('maps', '/a');

  const installed = [...view.installed, maps];
  adding.answer({
    view: { ...view, installed, library: [] },
    keptIn: '.zolt/x',
    error: '이미 설치되어 있습니다.',
    failure: { code: 'skillInstalled' },
  });
  await vi.waitFor(() => expect(el.skillImportFolder.disabled).toBe(false));
  expect(buttons('maps')[0]?.textContent).toBe('Remove');
  expect(card('quiz').querySelector('.skill-details')?.checkVisibility()).toBe(true);
  expect([el.skillLibraryError.textContent, el.skillLibraryList.textContent]).toEqual([
    'You have this skill already.',
    'None yet.',
  ]);
  expect(el.skillLibraryNote.textContent).toContain('.zolt/x');
  expect(card('maps').contains(document.activeElement)).toBe(true);
});

it('drops the skills of a project that was left, and the result of a pending change', async () => {
  const { page, el, zolt, buttons } = await open();
  const removing = createDeferred<SkillActionResult>();
  vi.mocked(zolt.skillLibRemove).mockReturnValue(removing.promise);
  buttons('own')[0]?.click();
  page.tell('placeChanged');
  expect(el.skillLibraryList.textContent).toBe('Loading skills…');
  expect(el.skillImportFolder.disabled).toBe(true);

  vi.mocked(zolt.skillLibGet).mockResolvedValue({ ...view, workspaceKey: '/b', installed: [] });
  removing.answer({ view });
  await vi.waitFor(() => expect(el.skillInstalledCount.textContent).toBe('0'));
  el.skillImportFolder.click();
  expect(zolt.skillLibImportFolder).toHaveBeenCalledWith('/b');
});

it('loads the skills again if a change fails because another folder is open', async () => {
  const { zolt, buttons } = await open();
  vi.mocked(zolt.skillLibRemove).mockRejectedValue(new Error('Another project'));
  buttons('own')[0]?.click();
  await vi.waitFor(() => expect(zolt.skillLibGet).toHaveBeenCalledTimes(2));
  await vi.waitFor(() => expect(buttons('own')[0]?.disabled).toBe(false));
  expect(zolt.skillLibGet).toHaveBeenCalledTimes(2);
});

it('says why the skills cannot be listed, until they can', async () => {
  const { page, el, zolt } = await open();
  vi.mocked(zolt.skillLibGet).mockRejectedValue(failureError('열린 프로젝트가 없습니다.', 'noProject'));
  page.tell('signInChanged');
  await vi.waitFor(() => expect(el.skillLibraryError.textContent).toBe('Open a project first.'));
  expect([el.skillInstalledCount.textContent, el.skillLibraryList.textContent]).toEqual(['', '']);
  expect(el.skillImportFolder.disabled).toBe(true);

  vi.mocked(zolt.skillLibGet).mockResolvedValue({ ...view, workspaceKey: '' });
  page.tell('signInChanged');
  await vi.waitFor(() => expect(el.skillInstalledCount.textContent).toBe('2'));
  expect(el.skillLibraryError.hidden).toBe(true);
  el.skillImportFolder.click(); // without a project, the main process reports the error
  expect(zolt.skillLibImportFolder).toHaveBeenCalledWith('');
});
