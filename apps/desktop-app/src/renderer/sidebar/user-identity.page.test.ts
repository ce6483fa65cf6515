/*
 * Checks which texts a profile puts into the badge, the label and the line below the name, and
 * that a late profile is dropped.
 */
import { expect, test } from 'vitest';
import { createTestPage } from '../testing/test-page';
import { refreshUserBadge } from './user-identity';

// The name is trimmed before its initial is taken, a role without a label such as "mentor" is
// shown as it is, and a blank name hides the email and role too.
test.each([
  [
    { name: ' hana Kim', email: 'hana@example.com', role: 'Student', accountId: null },
    ['H', 'hana Kim', 'hana@example.com · Student'],
  ],
  [{ name: '김하늘', email: null, role: 'mentor', accountId: null }, ['김', '김하늘', 'mentor']],
  [{ name: ' ', email: 'hana@example.com', role: 'student', accountId: null }, ['Z', 'Zolt user', '']],
  [null, ['Z', 'Zolt user', '']],
])('shows the name, email and role of %j', async (profile, expected) => {
  const page = createTestPage({ zolt: { getProfile: async () => profile } });
  await refreshUserBadge(page);
  const { userBadge, userLabel, userPopoverSub } = page.el;
  expect([userBadge, userLabel, userPopoverSub].map(({ textContent }) => textContent)).toEqual(expected);
});

test('a profile that arrives after the student has signed out is ignored', async () => {
  const presence = new AbortController();
  const profile = { name: 'Hana', email: null, role: null, accountId: null };
  const page = createTestPage({
    session: { signal: presence.signal },
    zolt: { getProfile: async () => profile },
  });
  const refreshed = refreshUserBadge(page);
  // Aborts while getProfile is still pending, because refreshUserBadge checks the signal only
  // after that await.
  presence.abort();
  await refreshed;
  expect(page.el.userLabel.textContent).toBe('');
});
