import { expect, test } from 'vitest';
import { drawInto } from './draw';

const again = (id: string) =>
  `<li><button data-learning-action="again" data-mission-id="${id}"></button></li>`;

test('changes only what differs, and keeps open details, typed text and the focus', () => {
  const host = document.createElement('div');
  document.body.replaceChildren(host);
  drawInto(host, '<p class="a">One</p><details><summary>More</summary></details><textarea></textarea>');
  const [fold, box] = [host.querySelector('details'), host.querySelector('textarea')];
  if (!fold || !box) throw new Error('not drawn');
  fold.open = true;
  box.value = 'typed';
  box.focus();
  drawInto(
    host,
    '<p class="a">Two</p><p class="b">New</p><details><summary>More</summary></details><textarea>typed</textarea>',
  );
  expect([host.textContent, fold.open, box.value, document.activeElement]).toEqual([
    'TwoNewMore',
    true,
    'typed',
    box,
  ]);
  expect(host.querySelector('details')).toBe(fold);

  drawInto(host, `<ul>${again('1')}${again('2')}</ul>`);
  host.querySelector<HTMLElement>('[data-mission-id="2"]')?.focus();
  drawInto(host, `<ol>${again('1')}${again('2')}</ol>`);
  expect((document.activeElement as HTMLElement).dataset.missionId).toBe('2');

  const check = '<button class="primary" data-learning-action="check"></button>';
  drawInto(host, check);
  host.querySelector('button')?.focus();
  drawInto(host, `${check.replaceAll('check', 'complete')}<p>${check.replace('primary', '')}</p>`);
  expect((document.activeElement as HTMLElement).dataset.learningAction).toBe('complete');
});
