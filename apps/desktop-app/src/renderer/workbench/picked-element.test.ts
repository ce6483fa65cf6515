import { expect, it } from 'vitest';
import { pickedChipLabel, withPickedContext } from './picked-element';

it('shortens a long selector for the chip', () => {
  const selector = 'x'.repeat(48);
  expect(pickedChipLabel({ selector })).toBe(selector);
  expect(pickedChipLabel({ selector: `${selector}x` })).toBe(`${'x'.repeat(47)}…`);
});

it.each([
  [undefined, 'Bigger!'],
  [{ selector: 'main > h1' }, '[미리보기에서 선택한 요소] main > h1\n\nBigger!'],
  [{ selector: 'h1', text: 'Hello' }, '[미리보기에서 선택한 요소] h1 — "Hello"\n\nBigger!'],
])('puts the picked element %j before the message', (picked, text) => {
  expect(withPickedContext('Bigger!', picked)).toBe(text);
});
