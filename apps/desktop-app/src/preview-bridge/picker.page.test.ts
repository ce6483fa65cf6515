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

test('describes an element with a short selector that finds it again', () => {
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

test('picks a disabled button, and leaves the next click to the page', async () => {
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

test('shows a crosshair while picking, then restores the page’s own pointer', () => {
  const canvas = draw('<canvas style="cursor: none"></canvas>')('canvas');
  const picker = createElementPicker(() => {});
  const pointers = [picker.enable, picker.disable].map((act) => {
    act();
    return getComputedStyle(canvas).cursor;
  });
  expect(pointers).toEqual(['crosshair', 'none']);
});

test('picks with one click, which the page does not receive', async () => {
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

test('highlights and picks an element of an SVG document', async () => {
  const picker = new URL('./picker.ts', import.meta.url).href;
  const drawing = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 50 50"><circle id="sun" cx="20" cy="20" r="9"/>
    <script>
      import('${picker}').then(({ createElementPicker }) => {
        createElementPicker((element) => parent.postMessage(element)).enable();
        parent.postMessage('ready');
      });
    </script></svg>`;
  const heard: unknown[] = [];
  addEventListener('message', ({ data }) => heard.push(data));
  const frame = document.createElement('iframe');
  frame.src = URL.createObjectURL(new Blob([drawing], { type: 'image/svg+xml' }));
  document.body.append(frame);
  await vi.waitFor(() => expect(heard).toContain('ready'));
  const sun = frame.contentDocument?.querySelector('#sun');
  sun?.dispatchEvent(new PointerEvent('pointermove', { bubbles: true }));
  const { x, width } = sun?.getBoundingClientRect() ?? {};
  await vi.waitFor(() => {
    const mark = frame.contentDocument?.querySelector('div')?.getBoundingClientRect();
    expect([mark?.x, mark?.width]).toEqual([expect.closeTo(x ?? 0, 0), expect.closeTo(width ?? 0, 0)]);
  });
  sun?.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  await vi.waitFor(() => expect(heard).toContainEqual({ tag: 'circle', id: 'sun', selector: '#sun' }));
});
