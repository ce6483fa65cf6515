import type { ProjectNote, ProjectNoteSaveResult } from '@zolt/agent-runtime/sync/records';
import { beforeEach, expect, test, vi } from 'vitest';
import { createTestWorkbench } from '../../testing/test-workbench';

beforeEach(() => {
  localStorage.clear();
  localStorage.setItem('zolt-pane-tab', 'notes');
});

/** A fake platform that stores notes and can be offline. */
function start(
  notes = new Map<string | null, string>([
    ['a', 'A'],
    ['b', 'B'],
  ]),
) {
  const platform = { isDown: false, notes };
  const notesGet = vi.fn(async (id: string | null): Promise<ProjectNote> => {
    if (platform.isDown) throw new Error('network_unreachable');
    return { available: id !== null, content: notes.get(id) ?? '', updatedAt: null };
  });
  const notesSave = vi.fn(async (id: string | null, text: string): Promise<ProjectNoteSaveResult> => {
    if (platform.isDown) throw new Error('network_unreachable');
    notes.set(id, text);
    return { available: true, updatedAt: null };
  });
  const bench = createTestWorkbench({ notesGet, notesSave });
  const area = bench.page.el.notesTextarea;
  return {
    ...bench,
    platform,
    area,
    status: () => bench.page.el.notesStatus.textContent,
    async moveTo(projectId: string | null, content: string) {
      bench.place.project = projectId === null ? undefined : { id: projectId, name: projectId };
      bench.page.tell('placeChanged');
      await vi.waitFor(() => expect(area.value).toBe(content));
    },
    type(text: string) {
      area.value = text;
      area.dispatchEvent(new Event('input'));
    },
    leave: () => area.dispatchEvent(new Event('blur')),
  };
}

test('saves a note when the student pauses, and saves no text twice', async () => {
  const { page, place, area, status, moveTo, type, leave, platform } = start();
  expect(area.readOnly).toBe(true);
  await moveTo('a', 'A');
  expect(area.readOnly).toBe(false);
  type('A1');
  type('A12');
  expect([status(), platform.notes.get('a')]).toEqual(['Saving…', 'A']);
  await vi.waitFor(() => expect([status(), platform.notes.get('a')]).toEqual(['Saved', 'A12']));
  leave();
  expect(page.zolt.notesSave).toHaveBeenCalledTimes(1);
  Object.assign(place, { isFreeRoot: true });
  await moveTo(null, '');
  await vi.waitFor(() => expect(area.hidden).toBe(true));
  expect(page.el.notesEmpty.textContent).toBe('Select a project to start writing notes.');
  Object.assign(place, { isFreeRoot: false });
  page.tell('placeChanged');
  expect(page.el.notesEmpty.textContent).toBe('This project is not connected to the cloud');
});

test('saves a note in the project that it was written for', async () => {
  const { moveTo, type, platform } = start();
  await moveTo('a', 'A');
  type('mine');
  await moveTo('b', 'B');
  await vi.waitFor(() =>
    expect([...platform.notes]).toEqual([
      ['a', 'mine'],
      ['b', 'B'],
    ]),
  );
});

test('keeps a note that cannot be saved through a refresh, a change of project and a page reload', async () => {
  const first = start();
  await first.moveTo('a', 'A');
  first.platform.isDown = true;
  first.type('mine');
  first.leave();
  await vi.waitFor(() => expect(first.status()).toBe('Save failed — retry'));
  first.page.el.paneRefresh.click();
  await new Promise((resolve) => setTimeout(resolve));
  expect(first.area.value).toBe('mine');
  first.platform.isDown = false;
  first.page.el.notesStatus.querySelector('button')?.click();
  await vi.waitFor(() => expect([first.status(), first.platform.notes.get('a')]).toEqual(['Saved', 'mine']));

  first.platform.isDown = true;
  first.type('mine, still');
  await first.moveTo('b', '');
  first.platform.isDown = false;
  await first.moveTo('a', 'mine, still');
  await vi.waitFor(() => expect(first.platform.notes.get('a')).toBe('mine, still'));

  first.platform.isDown = true;
  first.type('mine, later');
  first.platform.notes.set('a', 'mine, la'); // saved, but the page closed before the response came
  const second = start(first.platform.notes);
  await second.moveTo('a', 'mine, later');
  await vi.waitFor(() => expect(second.platform.notes.get('a')).toBe('mine, later'));
  expect(localStorage.getItem('zolt-note-drafts')).toBe('[]');
});

test('puts the student’s unsaved text below a text that was written elsewhere', async () => {
  const { platform, moveTo, type, leave } = start();
  await moveTo('a', 'A');
  platform.isDown = true;
  type('mine');
  leave();
  await moveTo('b', '');
  platform.isDown = false;
  platform.notes.set('a', 'theirs');
  await moveTo('a', 'theirs\nmine');
});

test.each([
  ['the page ended before the save did', () => new Promise<never>(() => {})],
  ['the save got no answer', () => Promise.reject(new Error('network_unreachable'))],
])('a text that the student has replaced does not return after a reload: %s', async (_when, save) => {
  const { page, platform, moveTo, type, leave } = start();
  await moveTo('a', 'A');
  vi.mocked(page.zolt.notesSave).mockImplementation(save);
  type('mice');
  leave();
  await new Promise((resolve) => setTimeout(resolve));
  type('birds');
  platform.notes.set('a', 'mice');
  await start(platform.notes).moveTo('a', 'birds');
});

test('merges in text from elsewhere without moving the student’s caret', async () => {
  const { page, area, moveTo, type, leave, status } = start();
  await moveTo('a', 'A');
  let answer = (_: ProjectNoteSaveResult) => {};
  vi.mocked(page.zolt.notesSave).mockImplementationOnce(() => new Promise((resolve) => (answer = resolve)));
  type('A\nmine');
  leave();
  expect(page.zolt.notesSave).toHaveBeenCalledWith('a', 'A\nmine', 'A');
  type('A\nmine!');
  area.setSelectionRange(4, 4);
  answer({ available: true, updatedAt: null, merged: 'A\ntheirs\nmine' });
  await vi.waitFor(() => expect(area.value).toBe('A\ntheirs\nmine!'));
  expect(area.value.slice(area.selectionStart)).toBe('ne!');
  await vi.waitFor(() => expect(status()).toBe('Saved'));
  expect(page.zolt.notesSave).toHaveBeenLastCalledWith('a', 'A\ntheirs\nmine!', 'A\ntheirs\nmine');
});

test('saves a text again if the student returns to it while another text is being saved', async () => {
  const { page, moveTo, type, leave, platform } = start();
  await moveTo('a', 'A');
  let answer = () => {};
  vi.mocked(page.zolt.notesSave).mockImplementationOnce(async (id, text) => {
    await new Promise<void>((resolve) => (answer = resolve));
    platform.notes.set(id, text);
    return { available: true, updatedAt: null };
  });
  type('AB');
  leave();
  type('A');
  answer();
  leave();
  await vi.waitFor(() => expect(page.zolt.notesSave).toHaveBeenLastCalledWith('a', 'A', 'A'));
});

test('waits for a running save before it loads the same note again', async () => {
  const { page, place, moveTo, type, area, platform } = start();
  await moveTo('a', 'A');
  let save = () => {};
  vi.mocked(page.zolt.notesSave).mockImplementationOnce(async (id, text) => {
    await new Promise<void>((resolve) => (save = resolve));
    platform.notes.set(id, text);
    return { available: true, updatedAt: null };
  });
  type('mine');
  await moveTo('b', 'B');
  vi.mocked(page.zolt.notesGet).mockImplementationOnce(async (id) => {
    const content = platform.notes.get(id) ?? '';
    await new Promise((resolve) => setTimeout(resolve));
    return { available: true, content, updatedAt: null };
  });
  place.project = { id: 'a', name: 'A' };
  page.tell('placeChanged');
  save();
  await vi.waitFor(() => expect([area.readOnly, area.value]).toEqual([false, 'mine']));
});

test('ignores a note that arrives after the student has opened another one', async () => {
  const { page, place, moveTo, area } = start();
  let answer: (note: ProjectNote) => void = () => {};
  vi.mocked(page.zolt.notesGet).mockImplementationOnce(() => new Promise((resolve) => (answer = resolve)));
  place.project = { id: 'a', name: 'A' };
  page.tell('placeChanged');
  await moveTo('b', 'B');
  answer({ available: true, content: 'A', updatedAt: null });
  await new Promise((resolve) => setTimeout(resolve));
  expect(area.value).toBe('B');
});

test('loads a note after the sign-in if it was refused before', async () => {
  const { page, place, platform, area } = start();
  platform.isDown = true;
  place.project = { id: 'a', name: 'A' };
  page.tell('placeChanged');
  await vi.waitFor(() => expect(area.hidden).toBe(true));
  platform.isDown = false;
  page.tell('signInChanged');
  await vi.waitFor(() => expect([area.value, area.hidden]).toEqual(['A', false]));
});

test('keeps an unsaved note through a sign-out, and hides it meanwhile', async () => {
  const { page, session, area, platform, moveTo, type, leave } = start();
  page.tell('signInChanged');
  await moveTo('a', 'A');
  platform.isDown = true;
  type('mine');
  leave();
  session.signedIn = false;
  page.tell('signInChanged');
  expect(area.value).toBe('');
  platform.isDown = false;
  session.signedIn = true;
  await moveTo('b', 'B');
  await moveTo('a', 'mine');
});
