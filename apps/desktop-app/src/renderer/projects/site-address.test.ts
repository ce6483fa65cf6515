import { expect, test } from 'vitest';
import { slugifySubdomainPreview } from './site-address';

test.each([
  ['Café Project!', 'cafe-project'],
  ['고양이', ''],
  ['--a  b--', 'a-b'],
  [`${'a'.repeat(39)} b`, 'a'.repeat(39)],
])('%s', (wish, label) => {
  expect(slugifySubdomainPreview(wish)).toBe(label);
});
