import { expect, test } from 'vitest';
import { getMainLocale, mt, setMainLocale } from './main-texts';

test('the main process uses Korean texts for every locale except "en"', () => {
  expect([getMainLocale(), mt('menu.newConversation')]).toEqual(['ko', '새 대화']);
  setMainLocale('en');
  expect([getMainLocale(), mt('menu.newConversation')]).toEqual(['en', 'New Conversation']);
  for (const other of ['EN', 'en-US', '']) {
    setMainLocale('en');
    setMainLocale(other);
    expect(getMainLocale()).toBe('ko');
  }
});
