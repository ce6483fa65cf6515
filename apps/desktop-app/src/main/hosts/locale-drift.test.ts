import { setMainLocale } from '@zolt/agent-runtime/i18n/main-texts';
import { expect, test } from 'vitest';
import { ANSWER_NOTES, joinNotes, localeDriftNote, officeNote } from './locale-drift';

test('the model is told if the app’s language has changed since the prompt was written', () => {
  setMainLocale('en');
  expect(localeDriftNote('en')).toBeUndefined();
  expect(localeDriftNote('ko')).toMatch(/^Always respond in English\./);
  setMainLocale('ko');
  expect(localeDriftNote('en')).toMatch(/^답변은 한국어로/);
});

test('notes are joined by a blank line', () => {
  expect(joinNotes('', undefined)).toBeUndefined();
  expect(joinNotes('saved: a.png', undefined, 'in English')).toBe('saved: a.png\n\nin English');
});

test.each(['ko', 'en'] as const)('no part of the web office’s note outlasts its turn: %s', (locale) => {
  setMainLocale(locale);
  expect(ANSWER_NOTES.reduce((rest, note) => rest.replace(note, ''), officeNote()).trim()).toBe('');
});
