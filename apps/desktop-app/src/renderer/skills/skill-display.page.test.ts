/*
 * Checks how the first sentence is cut from a description and how a skill's own values combine
 * with the built-in ones.
 */
import { translate } from '@zolt/agent-runtime/i18n/catalog';
import { expect, it } from 'vitest';
import type { Translate } from '../page';
import { firstSentence, resolveSkillDisplay } from './skill-display';

// The rows cover an abbreviation, a greeting that is too short, a dot inside a number, and text
// without a final mark.
it.each([
  ['Use charts, e.g. bars. Then tell what they mean.', 'Use charts, e.g. bars.'],
  ['Hi! Draws a map of your way. It takes a while.', 'Hi! Draws a map of your way.'],
  ['Reads version 1.2 of the file! Quickly.', 'Reads version 1.2 of the file!'],
  ['  Makes slides ', 'Makes slides'],
])('takes the first sentence of %j', (text, sentence) => {
  expect(firstSentence(text)).toBe(sentence);
});

const inEnglish: Translate = (key, params) => translate('en', key, params);

// Names such as "constructor" and "toString" exist on every plain object, so a lookup in one would
// wrongly find them. The blank title must also count as missing.
it.each([
  [
    { name: 'image', description: 'Draws.', title: ' ', icon: 'constructor', category: 'toString' },
    { title: 'Pictures', description: 'Draws.', iconKey: 'image', category: 'make' },
  ],
  [
    { name: 'image', description: 'Draws.', title: 'My pictures', icon: 'pen', category: 'learn' },
    { title: 'My pictures', tagline: 'Describe it and get a picture', iconKey: 'pen', category: 'learn' },
  ],
  [
    { name: 'constructor', description: 'Builds towers. High ones.', icon: 'rocket' },
    { title: 'constructor', tagline: 'Builds towers.', whenToUse: '', iconKey: 'spark' },
  ],
])('prefers the skill’s own texts and icon to the built-in ones: %j', (entry, display) => {
  // Compares only the listed fields, so each row names just those it is about.
  expect(resolveSkillDisplay(inEnglish, entry)).toMatchObject(display);
});
