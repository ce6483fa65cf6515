import { expect, test } from 'vitest';
import { createTestPage, install } from '../testing/test-page';

test('the user menu closes on a click elsewhere, even one that is kept from the page, and on Escape', () => {
  const page = createTestPage();
  install(page, 'userMenu');
  const { userTrigger, userPopover, updatePill, status } = page.el;
  updatePill.addEventListener('click', (event) => event.stopPropagation());

  userTrigger.click();
  status.click();
  expect([userPopover.hidden, userTrigger.ariaExpanded]).toEqual([false, 'true']);
  updatePill.click();
  expect([userPopover.hidden, userTrigger.ariaExpanded]).toEqual([true, 'false']);

  page.el.chatScreen.hidden = false;
  userTrigger.click();
  page.el.signOutBtn.focus();
  page.el.signOutBtn.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  expect(userPopover.hidden).toBe(true);
  expect(document.activeElement).toBe(userTrigger);
});
