import { expect, it } from 'vitest';
import { firstSentence, resolveSkillDisplay } from './skill-display';

it.each([
  ['Use charts, e.g. bars. Then tell what they mean.', 'Use charts, e.g. bars.'],
  ['Hi! Draws a map of your way. It takes a while.', 'Hi! Draws a map of your way.'],
  ['Reads version 1.2 of the file! Quickly.', 'Reads version 1.2 of the file!'],
  ['  Makes slides ', 'Makes slides'],
])('takes the first sentence of %j', (text, sentence) => {
  expect(firstSentence(text)).toBe(sentence);
});

it.each([
  [
    { name: 'image', description: 'Draws.', title: ' ', icon: 'constructor', category: 'toString' },
    { title: '이미지 생성', tagline: '설명만 쓰면 그림이 나와요', iconKey: 'image', category: 'make' },
  ],
  [
    { name: 'image', description: 'Draws.', title: 'My pictures', icon: 'pen', category: 'learn' },
    { title: 'My pictures', tagline: '설명만 쓰면 그림이 나와요', iconKey: 'pen', category: 'learn' },
  ],
  [
    { name: 'constructor', description: 'Builds towers. High ones.', icon: 'rocket' },
    { title: 'constructor', tagline: 'Builds towers.', iconKey: 'spark' },
  ],
])('shows what the skill says of itself, then what is known of it: %j', (entry, display) => {
  expect(resolveSkillDisplay(entry)).toEqual(display);
});
