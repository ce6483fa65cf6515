import type { ShellView } from '@zolt/desktop-shell/shell';
import { expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { operateOnPage } from './element-script';

/** Runs scripts in the test's own page. */
const view = { run: async (script: string) => new Function(`return ${script}`)() } as ShellView;

test.each([
  ['<form id="login"><input name="id" class="wide new"></form>', 'input', 'input.wide.new', 'Mina'],
  ['<p contenteditable>old</p>', 'p', 'p', 'Mina'],
  ['<p>old</p>', 'p', undefined, 'old'],
  ['<select><option value="3">three</option><option>Mina</option></select>', 'select', 'select', 'Mina'],
  ['<select><option>old</option><option value="m1"> Mina </option></select>', 'select', 'select', 'm1'],
  ['<select><option>old</option><option disabled>Mina</option></select>', 'select', undefined, 'old'],
  ['<input type="number" value="7">', 'input', undefined, '7'],
  ['<input type="date" value="2026-03-01">', 'input', undefined, '2026-03-01'],
  ['<input type="checkbox" value="on">', 'input', undefined, 'on'],
  ['<fieldset disabled><input value="old"></fieldset>', 'input', undefined, 'old'],
])('types into %s', async (html, selector, detail, expected) => {
  document.body.innerHTML = html;
  const outcome = await operateOnPage(view, { kind: 'type', selector, text: 'Mina' }, location.href);
  expect(outcome).toMatchObject(detail ? { ok: true, detail } : { ok: false });
  const element = document.querySelector(selector);
  expect(element && 'value' in element ? element.value : element?.textContent).toBe(expected);
});

test('refuses to click a disabled button', async () => {
  document.body.innerHTML = '<button disabled><b>Pay</b></button>';
  for (const selector of ['button', 'b'])
    expect(await operateOnPage(view, { kind: 'click', selector }, location.href)).toMatchObject({
      ok: false,
    });
});

test('empties a field, and accepts a page that empties the field itself after the input', async () => {
  document.body.innerHTML = '<input value="old">';
  const input = document.querySelector('input');
  const type = (text: string) =>
    operateOnPage(view, { kind: 'type', selector: 'input', text }, location.href);
  expect([await type(''), input?.value]).toEqual([{ ok: true, detail: 'input' }, '']);
  input?.addEventListener('input', () => (input.value = ''));
  expect(await type('sent')).toEqual({ ok: true, detail: 'input' });
});

test('leaves the focus where the student is typing or playing', async () => {
  document.body.innerHTML = '<textarea></textarea><button>Play</button><input>';
  const [letter, game, field] = document.querySelectorAll<HTMLInputElement>('textarea, button, input');
  for (const used of [letter, game]) {
    used?.focus();
    await operateOnPage(view, { kind: 'type', selector: 'input', text: 'Mina' }, location.href);
    await userEvent.keyboard('wasd');
  }
  expect([letter?.value, field?.value]).toEqual(['wasd', 'Mina']);
});

test('does nothing when the page now comes from another server', async () => {
  document.body.innerHTML = '<button>Pay</button>';
  const pay = vi.fn();
  document.querySelector('button')?.addEventListener('click', pay);
  const action = { kind: 'click', selector: 'button' } as const;
  expect(await operateOnPage(view, action, 'http://localhost:1/')).toMatchObject({ ok: false });
  expect(pay).not.toHaveBeenCalled();
});

test.each([
  ['<form><input name="id"></form>', 'form', 'form'],
  ['<svg><circle id="sun"/></svg>', 'circle', 'circle#sun'],
])('clicks on %s', async (html, selector, detail) => {
  document.body.innerHTML = html;
  const clicked = new Promise((resolve) => document.body.addEventListener('click', resolve, { once: true }));
  expect(await operateOnPage(view, { kind: 'click', selector }, location.href)).toEqual({ ok: true, detail });
  await clicked;
});

test.each([
  [false, ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click']],
  [true, ['pointerdown', 'pointerup', 'click']],
])(
  'sends the events of a click to the middle of a canvas that captures the pointer (and cancels them: %s)',
  async (isKept, expected) => {
    document.body.innerHTML =
      '<canvas style="position: fixed; left: 10px; top: 20px; width: 100px; height: 50px">';
    const game = document.querySelector('canvas');
    const heard: string[] = [];
    for (const type of ['pointerdown', 'mousedown', 'pointerup', 'mouseup', 'click'] as const) {
      game?.addEventListener(type, (event) => {
        expect([event.clientX, event.clientY]).toEqual([60, 45]);
        if (type === 'pointerdown') game.setPointerCapture((event as PointerEvent).pointerId);
        if (isKept) event.preventDefault();
        heard.push(type);
      });
    }
    await operateOnPage(view, { kind: 'click', selector: 'canvas' }, location.href);
    expect(heard).toEqual(expected);
  },
);

test('releases the mouse below an element that the press has removed, but does not click there', async () => {
  const place = 'style="position: fixed; inset: 0"';
  document.body.innerHTML = `<main ${place}></main><b ${place} onpointerdown="this.remove()"></b>`;
  const heard: string[] = [];
  for (const type of ['mouseup', 'click']) {
    document.querySelector('main')?.addEventListener(type, () => heard.push(type));
  }
  await operateOnPage(view, { kind: 'click', selector: 'b' }, location.href);
  expect(heard).toEqual(['mouseup']);
});
