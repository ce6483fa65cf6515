/*
 * Exercises the user menu through its page elements: opening and closing, the name and email it
 * shows, and the status line. Sign-in changes are simulated by altering the session stub first and
 * then telling the page, because the menu reads the session when it is told. Loading is
 * asynchronous, so those results are polled.
 */
import { expect, test, vi } from 'vitest';
import { createTestPage, install } from '../testing/test-page';

test('the user menu closes on any click outside, on Escape, and when the focus leaves it', () => {
  const page = createTestPage();
  install(page, 'userMenu');
  const { userTrigger, userPopover, updatePill, status } = page.el;
  // With propagation stopped, a bubbling listener further up would miss this click, yet the menu
  // must still close.
  updatePill.addEventListener('click', (event) => event.stopPropagation());

  userTrigger.click();
  status.click();
  expect([userPopover.hidden, userTrigger.ariaExpanded]).toEqual([false, 'true']);
  updatePill.click();
  expect([userPopover.hidden, userTrigger.ariaExpanded]).toEqual([true, 'false']);

  // Elements inside a hidden container cannot take focus, and the following steps move the focus
  // around.
  page.el.chatScreen.hidden = false;
  userTrigger.click();
  page.el.signOutBtn.focus();
  page.el.signOutBtn.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  expect(userPopover.hidden).toBe(true);
  // Escape hands the focus back to the trigger, whereas below, focus that has moved elsewhere
  // stays where it went.
  expect(document.activeElement).toBe(userTrigger);

  userTrigger.click();
  page.el.signOutBtn.focus();
  page.el.activeProject.focus();
  expect([userPopover.hidden, document.activeElement]).toEqual([true, page.el.activeProject]);
});

test('after signing out, the menu no longer contains the student’s name or email', async () => {
  const session = { signedIn: true };
  const profile = { name: 'Hana', email: 'hana@example.com', role: null, accountId: null };
  const page = createTestPage({ session, zolt: { getProfile: async () => profile } });
  install(page, 'userMenu');
  page.tell('signInChanged');
  await vi.waitFor(() => expect(page.el.userMenu.textContent).toContain('hana@example.com'));
  session.signedIn = false;
  page.tell('signInChanged');
  // No waiting is needed, because signing out clears the identity within the same call. The
  // outerHTML includes attributes as well, which matters because the email is also written to a
  // title.
  expect(page.el.userMenu.outerHTML).not.toMatch(/hana/i);
});

test('a missing name is loaded when the menu opens, and a known name stays when the service fails', async () => {
  const profile = { name: 'Hana', email: null, role: null, accountId: null };
  // Every request fails except the one prepared below with mockResolvedValueOnce.
  const getProfile = vi.fn<() => Promise<typeof profile>>().mockRejectedValue(new Error('away'));
  const page = createTestPage({ session: { signedIn: true }, zolt: { getProfile } });
  install(page, 'userMenu');
  const { userLabel, userTrigger } = page.el;
  page.tell('signInChanged');
  await vi.waitFor(() => expect(userLabel.textContent).toBe('Zolt user'));
  getProfile.mockResolvedValueOnce(profile);
  // Opening the menu retries, since the label still shows the fallback name.
  userTrigger.click();
  await vi.waitFor(() => expect(userLabel.textContent).toBe('Hana'));
  // Coming online also triggers a load, but only for a missing name. A request here would fail and
  // bring back "Zolt user".
  dispatchEvent(new Event('online'));
  // Lets pending promise callbacks run first, so that an unwanted change would have shown up by
  // now.
  await new Promise((resolve) => setTimeout(resolve));
  expect(userLabel.textContent).toBe('Hana');
});

test('the menu shows the version, and marks a sign-in for development', async () => {
  const appInfo = {
    version: '1.2.3',
    buildId: '',
    platform: '',
    workspaceRoot: '',
    portalUrl: '',
    appsHost: '',
  };
  const page = createTestPage({ session: { source: 'dev' }, zolt: { requestAppInfo: async () => appInfo } });
  install(page, 'userMenu');
  page.tell('signInChanged');
  await vi.waitFor(() => expect(page.el.status.textContent).toBe('v1.2.3 · dev'));
});
