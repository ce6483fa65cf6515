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

test('each screen shows alone, and what was the person’s goes when they leave', async () => {
  const { page, session, screen, shown } = setUp();
  expect(shown()).toEqual([]);
  await session.main();
  expect(shown()).toEqual(['chat-screen']);

  const lobby = document.body.appendChild(document.createElement('section'));
  const { signal } = session;
  screen.show(lobby);
  happen(page, 'onAuthStateChanged', SIGNED_IN); // their web page has opened another conversation
  expect([shown(), lobby.hidden, signal.aborted]).toEqual([[], false, false]);

  page.el.projectPickerDialog.showModal();
  happen(page, 'onAuthStateChanged', SIGNED_OUT);
  screen.show(lobby); // which was still being loaded
  expect([shown(), lobby.hidden, signal.aborted]).toEqual([['sign-in-screen'], true, true]);
  expect(page.el.projectPickerDialog.open).toBe(false);
  happen(page, 'onAuthStateChanged', SIGNED_IN);
  expect(shown()).toEqual(['chat-screen']);
});

test('the door says that earlier work is being finished', () => {
  const { page } = setUp();
  happen(page, 'onAuthStateChanged', SIGNED_OUT);
  happen(page, 'onEarlierWorkAwaited', true);
  expect(page.el.signInScreen.textContent).toContain('still finishing');
  happen(page, 'onEarlierWorkAwaited', false);
  expect(page.el.signInScreen.textContent).not.toContain('still finishing');
});

test.each([
  ['door', SIGNED_OUT],
  ['chat', SIGNED_IN],
] as const)(
  'the %s gives the address to copy when no browser opened, until somebody signs in',
  (_, state) => {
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
  },
);

test('the door says why somebody who has signed in is still outside', () => {
  const { page } = setUp();
  const problem = { errorMessage: 'ENOSPC', failure: { code: 'diskFull' } } as const;
  happen(page, 'onAuthStateChanged', { ...SIGNED_OUT, problem });
  expect(page.el.signInScreen.textContent).toContain('disk is full');
});

test('a sign-in change during the start wins over the state that was asked for', async () => {
  const { page, session, getAuthState, shown } = setUp();
  let answer = (_: AuthState) => {};
  getAuthState.mockReturnValue(new Promise((resolve) => (answer = resolve)));
  const started = session.main();
  happen(page, 'onAuthStateChanged', SIGNED_OUT);
  answer(SIGNED_IN);
  await started;
  expect(shown()).toEqual(['sign-in-screen']);
});

test('says what it waits for while the sign-in is locked away, until a screen shows', async () => {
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
