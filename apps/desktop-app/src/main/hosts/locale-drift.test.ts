import { setMainLocale } from '@zolt/agent-runtime/i18n';
import { expect, test } from 'vitest';
import { joinNotes, localeDriftNote, setHostPromptLocale } from './locale-drift';

test('the model hears of a language that the app took on after the prompt was written', () => {
  expect(localeDriftNote()).toBeUndefined();
  setMainLocale('en');
  expect(localeDriftNote()).toMatch(/^Always respond in English\./);
  setHostPromptLocale('en');
  expect(localeDriftNote()).toBeUndefined();
  setMainLocale('ko');
  expect(localeDriftNote()).toMatch(/^답변은 한국어로/);
});

test('notes are joined by a blank line', () => {
  expect(joinNotes('', undefined)).toBeUndefined();
  expect(joinNotes('saved: a.png', undefined, 'in English')).toBe('saved: a.png\n\nin English');
});
