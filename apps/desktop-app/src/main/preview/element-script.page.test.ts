import type { ShellView } from '@zolt/desktop-shell/shell';
import { expect, test, vi } from 'vitest';
import { operateOnPage } from './element-script';

/** The test's own page. */
const view = { run: async (script: string) => new Function(`return ${script}`)() } as ShellView;

test.each([
  ['<form id="login"><input name="id" class="wide new"></form>', 'input', 'input.wide.new', 'Mina'],
  ['<p contenteditable>old</p>', 'p', 'p', 'Mina'],
  ['<p>old</p>', 'p', undefined, 'old'],
])('types into %s', async (html, selector, detail, expected) => {
  document.body.innerHTML = html;
  const outcome = await operateOnPage(view, { kind: 'type', selector, text: 'Mina' }, location.href);
  expect(outcome).toMatchObject(detail ? { ok: true, detail } : { ok: false });
  const element = document.querySelector(selector);
  expect(element instanceof HTMLInputElement ? element.value : element?.textContent).toBe(expected);
});

test('touches nothing when another server’s page has come meanwhile', async () => {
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
