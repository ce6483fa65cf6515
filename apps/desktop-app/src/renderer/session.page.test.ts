import type { AuthState } from '@zolt/agent-runtime/protocol/app';
import { expect, test, vi } from 'vitest';
import { createTestPage, happen, install } from './testing/test-page';

const SIGNED_IN: AuthState = { signedIn: true, source: 'dev' };
const SIGNED_OUT: AuthState = { signedIn: false, source: 'none' };

function setUp() {
  const getAuthState = vi.fn(async () => SIGNED_IN);
  const page = createTestPage({ zolt: { getAuthState } });
  const session = install(page, 'session');
  const screen = install(page, 'screen');
  const { signInScreen, chatScreen } = page.el;
  const shown = () => [signInScreen, chatScreen].filter(({ hidden }) => !hidden).map(({ id }) => id);
  return { page, session, screen, getAuthState, shown };
}

test('shows one screen at a time, and closes dialogs when the student signs out', async () => {
  const { page, session, screen, shown } = setUp();
  expect(shown()).toEqual([]);
  await session.main();
  expect(shown()).toEqual(['chat-screen']);

  const lobby = document.body.appendChild(document.createElement('section'));
  const { signal } = session;
  screen.show(lobby);
  happen(page, 'onAuthStateChanged', SIGNED_IN); // the student's web page has opened another conversation
  expect([shown(), lobby.hidden, signal.aborted]).toEqual([[], false, false]);

  page.el.projectPickerDialog.showModal();
  happen(page, 'onAuthStateChanged', SIGNED_OUT);
  screen.show(lobby); // the lobby was still loading
  expect([shown(), lobby.hidden, signal.aborted]).toEqual([['sign-in-screen'], true, true]);
  expect(page.el.projectPickerDialog.open).toBe(false);
  happen(page, 'onAuthStateChanged', SIGNED_IN);
  expect(shown()).toEqual(['chat-screen']);
});

test('the sign-in screen says that earlier work is being finished', () => {
  const { page } = setUp();
  happen(page, 'onAuthStateChanged', SIGNED_OUT);
  happen(page, 'onEarlierWorkAwaited', true);
  expect(page.el.signInScreen.textContent).toContain('still finishing');
  happen(page, 'onEarlierWorkAwaited', false);
  expect(page.el.signInScreen.textContent).not.toContain('still finishing');
});

test.each([
  ['sign-in screen', SIGNED_OUT],
  ['chat', SIGNED_IN],
] as const)('the %s shows the sign-in URL with a copy button until the student signs in', (_, state) => {
  const { page } = setUp();
  install(page, 'column');
  happen(page, 'onAuthStateChanged', state);
  happen(page, 'onSignInAddress', 'https://platform.test/connect?state=s');
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  const copy = [...document.querySelectorAll<HTMLElement>('.sign-in-address .button')];
  expect(copy.map((button) => button.checkVisibility())).toEqual([true]);
  copy[0]?.click();
  expect(write).toHaveBeenLastCalledWith('https://platform.test/connect?state=s');
  happen(page, 'onAuthStateChanged', SIGNED_IN);
  expect(page.el.signInAddress.textContent).toBe('');
});

test('the sign-in screen shows what keeps the student from signing in', () => {
  const { page } = setUp();
  const problem = { errorMessage: 'ENOSPC', failure: { code: 'diskFull' } } as const;
  happen(page, 'onAuthStateChanged', { ...SIGNED_OUT, problem });
  expect(page.el.signInScreen.textContent).toContain('disk is full');
});

test('a sign-in change during the start wins over an older answer', async () => {
  const { page, session, getAuthState, shown } = setUp();
  let answer = (_: AuthState) => {};
  getAuthState.mockReturnValue(new Promise((resolve) => (answer = resolve)));
  const started = session.main();
  happen(page, 'onAuthStateChanged', SIGNED_OUT);
  answer(SIGNED_IN);
  await started;
  expect(shown()).toEqual(['sign-in-screen']);
});

test('says that it waits for the password store, until a screen shows', async () => {
  const { page, session } = setUp();
  const { keyStoreNote } = page.el;
  expect(keyStoreNote.checkVisibility()).toBe(false);
  happen(page, 'onKeyStoreAwaited', undefined);
  expect([keyStoreNote.checkVisibility(), keyStoreNote.textContent]).toEqual([
    true,
    expect.stringContaining('password store'),
  ]);
  await session.main();
  expect(keyStoreNote.checkVisibility()).toBe(false);
});
