/*
 * Pins exact slugs; the composed and decomposed forms of '한글' must hash alike.
 */
import { expect, test } from 'vitest';
import { projectSlugFromName } from './project-slug';

// 59 letters plus '-b' are cut to 60 characters, which leaves a hyphen at the end that must go
// too.
test.each([
  ['My First App!', 'my-first-app'],
  ['Café Bar', 'caf-bar'],
  ['a - b', 'a---b'],
  ['!!!', undefined],
  ['', undefined],
  ['a'.repeat(70), 'a'.repeat(60)],
  [`${'a'.repeat(59)} b`, 'a'.repeat(59)],
  ['한글', 'project-1evkwxt'],
  ['한글'.normalize('NFD'), 'project-1evkwxt'],
  ['日本', 'project-qmsg4k'],
])('the slug of %j is %j', (name, slug) => {
  expect(projectSlugFromName(name)).toBe(slug);
});
