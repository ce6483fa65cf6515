import { afterEach, expect, test, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { createElementPicker, describe } from './picker';

afterEach(() => {
  document.body.innerHTML = '';
});

function draw(html: string): (selector: string) => Element {
  document.body.innerHTML = html;
  return (selector) => document.querySelector(selector) as Element;
}

test('describes an element in a few words that find it again', () => {
  const find = draw(`
    <main id="my app"><section><p>one</p><p class="a b c d">two
      ${'long '.repeat(30)}</p></section></main>
    <ul><li><a><b><i>deep</i></b></a></li></ul><form id="login"><input name="id"></form>`);
  const picked = describe(find('p:nth-of-type(2)'));
  expect(picked).toMatchObject({ tag: 'p', classes: ['a', 'b', 'c', 'd'] });
  expect(picked.selector).toBe('#my\\ app > section > p.a.b:nth-of-type(2)');
  expect(find(picked.selector)).toBe(find('.d'));
  expect(picked.text).toHaveLength(80);
  expect(describe(find('i'))).toEqual({ tag: 'i', text: 'deep', selector: 'li > a > b > i' });
  expect(describe(find('form'))).toEqual({ tag: 'form', id: 'login', selector: '#login' });
  expect(describe(find('main'))).toMatchObject({ id: 'my app', selector: '#my\\ app' });
});

test('takes a disabled button, and leaves the next click to the page', async () => {
  const onPicked = vi.fn();
  const onClick = vi.fn();
  const find = draw('<button id="off" disabled>Off</button> <button id="on">On</button>');
  find('#on').addEventListener('click', onClick);
  createElementPicker(onPicked).enable();
  await userEvent.click(find('#off'), { force: true });
  expect(onPicked).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ selector: '#off' }));
  await userEvent.click(find('#on'));
  expect([onPicked, onClick].map((heard) => heard.mock.calls.length)).toEqual([1, 1]);
});

test('shows a crosshair, and gives the page back its own pointer', () => {
  const canvas = draw('<canvas style="cursor: none"></canvas>')('canvas');
  const picker = createElementPicker(() => {});
  const pointers = [picker.enable, picker.disable].map((act) => {
    act();
    return getComputedStyle(canvas).cursor;
  });
  expect(pointers).toEqual(['crosshair', 'none']);
});

test('takes one click, of which the page hears nothing', async () => {
  const onPicked = vi.fn();
  const onClick = vi.fn();
  const button = draw('<button>Go</button>')('button');
  button.addEventListener('click', onClick);
  const picker = createElementPicker(onPicked);
  picker.enable();
  picker.enable();
  await userEvent.hover(button);
  await userEvent.click(button);
  expect(onPicked).toHaveBeenCalledExactlyOnceWith({
    tag: 'button',
    text: 'Go',
    selector: 'html > body > button',
  });
  expect(onClick).not.toHaveBeenCalled();
  await userEvent.click(button);
  expect(onClick).toHaveBeenCalledTimes(1);
  expect(onPicked).toHaveBeenCalledTimes(1);
});
