import { afterEach, expect, test, vi } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { ask } from './ask';
import { createButton } from './dom';
import { createMenu } from './menu';
import { createPopover } from './popover';
import './stray-clicks';

afterEach(() => document.body.replaceChildren());

test.each([
  ['a question', () => void ask((key) => key, 'Keep the cloud’s?', 'Top')],
  ['a menu', openMenu],
])('a double click on a button of %s presses nothing beneath it', async (_name, open) => {
  const press = vi.fn();
  const beneath = createButton('', 'Beneath', press);
  beneath.style.cssText = 'position: fixed; inset: 0; width: 100%';
  document.body.append(beneath);
  open();
  const top = page.getByRole('button', { name: 'Top' }).or(page.getByRole('menuitem'));
  await userEvent.dblClick(top);
  expect([press.mock.calls.length, top.query()]).toEqual([0, null]);
  await userEvent.click(beneath);
  expect(press).toHaveBeenCalledOnce();
});

test.each([
  ['a menu', createMenu],
  ['a popover', createPopover],
])('a double click opens %s', async (_name, create) => {
  const container = document.createElement('div');
  const button = createButton('', 'More', () => undefined);
  const menu = document.createElement('div');
  menu.hidden = true;
  container.append(button, menu);
  document.body.append(container);
  create({ container, button, menu, popover: menu });
  await userEvent.dblClick(button);
  expect(menu.hidden).toBe(false);
  await userEvent.click(button);
  expect(menu.hidden).toBe(true);
});

test('a double click does not select text that replaces the button', async () => {
  const text = document.createElement('p');
  text.textContent = 'Words';
  text.style.cssText = 'position: fixed; inset: 0; margin: 0';
  const top = createButton('', 'Top', () => top.remove());
  top.style.cssText = 'position: fixed; top: 0; left: 0';
  document.body.append(text, top);
  await userEvent.dblClick(top);
  expect([top.isConnected, String(getSelection())]).toEqual([false, '']);
});

test.each([false, true])(
  'the second click of a double click does not move the focus again (button disabled by the first: %s)',
  async (isSwitchedOff) => {
    const box = document.createElement('input');
    const button = createButton('', 'New chat', () => {
      button.disabled = isSwitchedOff;
      box.focus();
    });
    document.body.append(button, box);
    await userEvent.dblClick(button);
    expect(document.activeElement).toBe(box);
  },
);

test('after a dialog closes, the student can go on typing in the same field', async () => {
  const box = document.createElement('textarea');
  document.body.append(box);
  await userEvent.type(box, 'a cat');
  const answer = ask((key) => key, 'Sure?', 'Yes');
  await userEvent.click(page.getByRole('button', { name: 'Yes' }));
  await answer;
  await userEvent.keyboard(' and a dog');
  expect(box.value).toBe('a cat and a dog');
});

test('a double click expands a collapsed block', async () => {
  const part = document.createElement('details');
  part.innerHTML = '<summary>2 steps</summary>';
  document.body.append(part);
  await userEvent.dblClick(page.getByText('2 steps'));
  expect(part.open).toBe(true);
  await userEvent.click(page.getByText('2 steps'));
  expect(part.open).toBe(false);
});

test('during fast clicks, one counts again when the time for a double click is over', async () => {
  const press = vi.fn();
  const allow = createButton('', 'Allow', press);
  document.body.append(allow);
  let detail = 0;
  const pressAgain = () =>
    allow.dispatchEvent(new MouseEvent('click', { detail: ++detail, cancelable: true }));
  pressAgain();
  pressAgain();
  expect(press).toHaveBeenCalledOnce();
  await vi.waitFor(() => {
    pressAgain();
    expect(press).toHaveBeenCalledTimes(2);
  });
});

function openMenu(): void {
  const [container, menu, button] = ['div', 'div', 'button'].map((tag) => document.createElement(tag));
  if (!container || !menu || !button) return;
  const item = createButton('', 'Top', () => opened.setOpen(false));
  item.role = 'menuitem';
  menu.append(item);
  menu.hidden = true;
  container.append(button, menu);
  container.style.cssText = 'position: fixed; top: 100px';
  document.body.append(container);
  const opened = createMenu({ container, button, menu });
  opened.setOpen(true);
}
