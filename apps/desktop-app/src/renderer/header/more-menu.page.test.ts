import { expect, test } from 'vitest';
import { createTestPage, install } from '../testing/test-page';

test('the menu works with the keyboard, skips hidden items, and returns the focus', () => {
  const page = createTestPage();
  install(page, 'moreMenu');
  const { chatScreen, headerMenu, headerMore, headerMenuPopover, headerSettings, headerStopMission } =
    page.el;
  chatScreen.hidden = false;
  headerMenu.hidden = false;
  const skills = document.getElementById('learning-map-trigger') as HTMLElement;
  skills.hidden = false;
  const press = (key: string) => {
    document.activeElement?.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
    return document.activeElement;
  };

  headerMore.click();
  expect([headerMore.ariaExpanded, document.activeElement]).toEqual(['true', skills]);
  expect(headerStopMission.hidden).toBe(true);
  expect(press('ArrowDown')).toBe(headerSettings);
  expect(press('ArrowDown')).toBe(skills);
  expect(press('ArrowUp')).toBe(headerSettings);
  expect(press('Home')).toBe(skills);
  expect(press('End')).toBe(headerSettings);
  expect([press('Escape'), headerMenuPopover.hidden]).toEqual([headerMore, true]);

  headerMore.click();
  headerSettings.click();
  expect([headerMenuPopover.hidden, headerMore.ariaExpanded]).toEqual([true, 'false']);
});
