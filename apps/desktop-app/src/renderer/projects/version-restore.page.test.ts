import { failureError } from '@zolt/agent-protocol/failures';
import { expect, test, vi } from 'vitest';
import { page as browserPage, userEvent } from 'vitest/browser';
import { createTestPage, happen, install } from '../testing/test-page';
import { createPart } from '../widgets/dom';

test('tells which files of the open project have no earlier versions', () => {
  const page = createTestPage({ place: { project: { id: 'p', name: 'Cats' } } });
  install(page, 'versionRestore');
  happen(page, 'onSyncFilesRefused', { projectId: 'other', paths: ['a.csv'] });
  happen(page, 'onSyncFilesRefused', { projectId: 'p', paths: ['b.csv', 'c.png'] });
  const lines = vi.mocked(page.column.appendInfoMessage).mock.calls;
  expect(lines).toEqual([[expect.stringContaining('b.csv, c.png')]]);
});

test('the project menu restores what was replaced last, and resets the buttons below the answers', async () => {
  const restoreSyncVersion = vi
    .fn(async () => ({ wayBackVersionId: 'v9' }) as never)
    .mockRejectedValueOnce(failureError('pull_unfinished', 'finishedLater'));
  const getSyncWayBack = async () => ({ versionId: 'v1', createdAt: '2026-03-01T09:00:00.000Z' });
  const page = createTestPage({
    zolt: { restoreSyncVersion, getSyncWayBack },
    project: { whileBusy: (_button, work) => work() },
  });
  const { showWayBack } = install(page, 'versionRestore');
  const { wayBackBtn, messages } = page.el;
  const restored = createPart('button', 'restore-btn', 'Restored');
  restored.disabled = true;
  const undo = createPart('button', 'way-back', 'Undo going back');
  undo.value = 'v1';
  messages.append(restored, undo);
  expect(wayBackBtn.hidden).toBe(true);
  await showWayBack();
  expect(wayBackBtn.hidden).toBe(false);
  const takeWayBack = async () => {
    wayBackBtn.click();
    await userEvent.click(browserPage.getByRole('alertdialog').getByRole('button', { name: 'Go back' }));
  };
  await takeWayBack();
  await vi.waitFor(() => expect(page.column.appendErrorMessage).toHaveBeenCalledOnce());
  expect(vi.mocked(page.column.appendErrorMessage).mock.lastCall?.[0]).toMatch(/follow on its own/);
  await takeWayBack();
  await vi.waitFor(() => expect(restored.disabled).toBe(false));
  expect(restoreSyncVersion).toHaveBeenLastCalledWith({ versionId: 'v1' });
  expect(messages.querySelector('.way-back')).toBe(null);
});

test('the last answer of a turn offers to restore the files from before it', async () => {
  const restoreSyncVersion = vi
    .fn()
    .mockRejectedValueOnce(failureError('http_401', 'signInAgain'))
    .mockResolvedValueOnce({ wayBackVersionId: 'v8' })
    .mockResolvedValue({ wayBackVersionId: 'v9' });
  const presence = new AbortController();
  const getSyncWayBack = async () => ({ versionId: 'v9', createdAt: '2026-03-01T09:00:00.000Z' });
  const page = createTestPage({
    session: { signal: presence.signal },
    zolt: { restoreSyncVersion, getSyncWayBack },
  });
  page.el.chatScreen.hidden = false;
  install(page, 'versionRestore');
  const answers = ['t1', 't2', 't2'].map((turnId) => {
    const answer = createPart('div', 'message assistant');
    answer.dataset.turnId = turnId;
    return answer;
  });
  page.el.messages.append(...answers);
  const version = { projectId: 'p', versionId: 'v2', createdAt: '', source: 'ai_turn', sourceTurnId: 't2' };
  happen(page, 'onSyncVersionCreated', { ...version, parentVersionId: 'v0', source: 'pre_ai_turn_guard' });
  happen(page, 'onSyncVersionCreated', { ...version, parentVersionId: 'v1' });
  happen(page, 'onSyncVersionCreated', { ...version, parentVersionId: 'v2' });
  expect(answers.map((answer) => answer.querySelectorAll('button').length)).toEqual([0, 0, 1]);

  let button = answers[2]?.querySelector('button') as HTMLButtonElement;
  const answer = async (name: string) => {
    button.focus();
    button.click();
    await userEvent.click(browserPage.getByRole('alertdialog').getByRole('button', { name }));
    await vi.waitFor(() => expect(document.querySelector('dialog[open]')).toBe(null));
  };
  await answer('Cancel');
  expect([restoreSyncVersion.mock.calls.length, button.disabled]).toEqual([0, false]);
  await answer('Back to before');
  await vi.waitFor(() =>
    expect(page.column.appendErrorMessage).toHaveBeenCalledWith(
      expect.stringMatching(/^Restore failed: You've been signed out/),
    ),
  );
  expect(button.disabled).toBe(false);
  await answer('Back to before');
  await vi.waitFor(() => expect(button.textContent).toBe('Restored'));
  expect([restoreSyncVersion.mock.lastCall, button.disabled]).toEqual([[{ versionId: 'v1' }], true]);
  expect(page.files.refreshFilesAfterTurn).toHaveBeenCalledOnce();

  const wayBack = button.nextElementSibling as HTMLButtonElement;
  expect(wayBack.textContent).toContain('Undo going back');
  expect(document.activeElement).toBe(wayBack);
  expect(page.announcer.say).toHaveBeenLastCalledWith(
    'Your files are back to how they were before this answer.',
  );
  wayBack.click();
  await vi.waitFor(() => expect(button.textContent).toContain('Back to before'));
  expect([restoreSyncVersion.mock.lastCall, button.disabled]).toEqual([[{ versionId: 'v8' }], false]);
  expect(wayBack.textContent).toMatch(/^Back to the files from Mar 1/);
  const restores = restoreSyncVersion.mock.calls.length;
  wayBack.dispatchEvent(new MouseEvent('click', { detail: 2, bubbles: true })); // the second click of a double click
  expect(restoreSyncVersion).toHaveBeenCalledTimes(restores);
  wayBack.click(); // the student has changed files before this click
  await vi.waitFor(() => expect(wayBack.textContent).toContain('Undo going back'));
  expect(restoreSyncVersion.mock.lastCall).toEqual([{ versionId: 'v9' }]);
  expect(page.announcer.say).toHaveBeenLastCalledWith(expect.stringMatching(/^Your files .* on Mar 1, /));
  await answer('Back to before');
  await vi.waitFor(() => expect(button.textContent).toBe('Restored'));
  expect(answers[2]?.querySelectorAll('button')).toHaveLength(2);

  happen(page, 'onSyncVersionCreated', { ...version, sourceTurnId: 't1', parentVersionId: 'v0' });
  button = answers[0]?.querySelector('button') as HTMLButtonElement;
  restoreSyncVersion.mockResolvedValueOnce({ wayBackVersionId: 'v10' }); // files have changed since the last restore
  await answer('Back to before');
  await vi.waitFor(() => expect(button.textContent).toBe('Restored'));
  expect(answers[2]?.textContent).toContain('Undo going back'); // the only way to what was replaced first
  button = answers[2]?.querySelector('button') as HTMLButtonElement;
  restoreSyncVersion.mockResolvedValueOnce({ wayBackVersionId: 'v10' }); // nothing has changed since
  await answer('Back to before');
  await vi.waitFor(() => expect(button.textContent).toBe('Restored'));
  expect(answers[0]?.textContent).not.toContain('Undo going back'); // would do the same as the new button
  button = answers[0]?.querySelector('button') as HTMLButtonElement;
  restoreSyncVersion.mockResolvedValue({ wayBackVersionId: 'v11' }); // files have changed again
  await answer('Back to before');
  await vi.waitFor(() => expect(button.textContent).toBe('Restored'));
  answers[2]?.querySelector<HTMLButtonElement>('.way-back')?.click();
  await vi.waitFor(() => expect(answers[2]?.textContent).toContain('Back to the files from'));
  expect(answers[0]?.textContent).not.toContain('Undo going back'); // nothing is left to undo
  restoreSyncVersion.mockImplementationOnce(async () => {
    presence.abort(); // the student signs out
    throw new Error('not_signed_in');
  });
  await answer('Back to before');
  await vi.waitFor(() => expect(restoreSyncVersion).toHaveBeenCalledTimes(10));
  expect(page.column.appendErrorMessage).toHaveBeenCalledOnce();
});
