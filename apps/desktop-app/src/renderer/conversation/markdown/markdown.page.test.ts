import { translate } from '@zolt/agent-runtime/i18n/catalog';
import { expect, test, vi } from 'vitest';
import { cdp } from 'vitest/browser';
import type { Translate } from '../../page';
import { createGrowingMarkdown, renderMarkdownInto } from './markdown';

const t: Translate = (key, params) => translate('en', key, params);

function drawWhole(text: string): HTMLElement {
  const element = document.createElement('div');
  renderMarkdownInto(element, text, t);
  return element;
}

/** Markdown whose meaning depends on text that comes later or came much earlier. */
const TRICKY_TEXTS = {
  blocks: `# Title
text right below
and **more

bold** — no

- one
- two

- now loose

  with a paragraph

  \`\`\`js
  const inList = 1;

  // blank line above
  \`\`\`
1. first

2. second

3 is no item

3. a list again

> quoted
lazily

> another quote

    indented

    code goes on

| a | b |
|---|:-:|
| 1<br>2 | 3 |

Setext
===

---

\`\`\`tsx
const a = <b>1</b>;

- not a list

\`\`\`

- [x] done
- [ ] open

~~~
never closed

# not a title`,
  'link definitions':
    'See [the docs] and [more][2].\n\nText.\n\n[the docs]: https://a.example\n[2]: https://b.example\n\nEnd [2].\n',
  'open HTML':
    'Before\n\n<details>\n<summary>More</summary>\n\nInside **bold**\n\n</details>\n\nAfter <b>bold\n\nstill bold</b>\n\nEnd',
  'Windows line ends':
    'One\r\n\r\n- a\r\n- b\r\n\r\nTwo\r\nlines\r\n\r\n```js\r\nlet a;\r\n```\r\n\r\nEnd\r\n',
};

test.each(Object.entries(TRICKY_TEXTS))(
  'a text that arrives in pieces ends up the same as the whole text: %s',
  (_, text) => {
    const whole = drawWhole(text).innerHTML;
    for (const size of [1, 4, 7, 33, 10_000]) {
      const element = document.createElement('div');
      const growing = createGrowingMarkdown(element, t);
      for (let start = 0; start < text.length; start += size) {
        growing.append(text.slice(start, start + size));
        growing.draw();
      }
      growing.finish();
      expect(element.innerHTML).toBe(whole);
    }
  },
);

test('finished blocks are not rendered again while the text grows', () => {
  const element = document.createElement('div');
  const growing = createGrowingMarkdown(element, t);
  growing.append('First\n\nSecond\n\nThi');
  growing.draw();
  growing.append('rd\n');
  growing.draw();
  const first = element.firstElementChild;
  growing.append('\nFourth');
  growing.draw();
  growing.finish();
  expect(element.firstElementChild).toBe(first);
  expect(element.textContent).toBe('First\nSecond\nThird\nFourth\n');
});

test('a long code block grows in place, and is fully highlighted in the end', () => {
  const element = document.createElement('div');
  const growing = createGrowingMarkdown(element, t);
  const code = 'let moon = 1;\n'.repeat(1000);
  const drawings = new Set<Element | null>();
  growing.append('Look:\n```js\n');
  for (let end = 1000; end <= code.length; end += 1000) {
    growing.append(code.slice(end - 1000, end));
    growing.draw();
    const drawing = element.querySelector('code');
    expect(drawing?.textContent).toBe(code.slice(0, end).replace(/\n$/, ''));
    if (end > 8000) drawings.add(drawing);
  }
  expect(drawings.size).toBe(1);
  growing.append('```');
  growing.finish();
  expect(element.innerHTML).toBe(drawWhole(`Look:\n\`\`\`js\n${code}\`\`\``).innerHTML);
});

test('a model’s text can neither imitate the page’s controls nor restyle the page', () => {
  const element = drawWhole(`
<style>body { display: none }</style>
<button class="example-btn" data-learning-action="restore" onclick="alert(1)">Restore</button>
<form action="https://evil.example"><input id="input" name="send"></form>
<div id="composer" class="message user" style="position:fixed" role="alert" tabindex="0" aria-label="x">text</div>
<pre><code class="language-js card">let a;</code></pre>
[click](javascript:alert(1)) <img src="x.png" onerror="alert(1)" name="zolt">

- [x] done`);
  expect(element.querySelector('style, button:not(.code-copy), form, input')).toBeNull();
  const attributes = [...element.querySelectorAll('*')]
    .filter((part) => !part.closest('.code-block'))
    .flatMap((part) => part.getAttributeNames());
  expect(attributes).toEqual(['src', 'class']); // `class` marks the task item
  expect(element.querySelector('.card')).toBeNull();
  expect(element.textContent).toContain('☑ done');
});

test.each([
  ['nested lists', '1. '.repeat(2000)],
  ['nested quotes', '>'.repeat(20_000)],
  ['an endlessly repeated item', '- ha\n'.repeat(25_000)],
])('a text that is too long or too deeply nested stays plain: %s', (_, text) => {
  expect(drawWhole(text).textContent).toBe(text);
  const element = document.createElement('div');
  const growing = createGrowingMarkdown(element, t);
  growing.append('Look:\n\n');
  growing.draw();
  growing.append(text);
  growing.draw();
  growing.append(' more');
  growing.finish();
  expect(element.textContent).toBe(`Look:\n\n${text} more`);
});

test.each([
  ['![a *cat*](images/cat.png)', '<p><a href="images/cat.png">a <em>cat</em></a></p>\n'],
  [
    '![](https://a.example/cat.png)',
    '<p><a href="https://a.example/cat.png">https://a.example/cat.png</a></p>\n',
  ],
  ['![cat](data:image/png;base64,AA==)', '<p><img src="data:image/png;base64,AA==" alt="cat"></p>\n'],
])('an image that the page may not load becomes a link: %s', (text, html) => {
  expect(drawWhole(text).innerHTML).toBe(html);
});

test('tags that would swallow the rest of the answer appear as text', () => {
  const names = ['title', 'textarea', 'style', 'xmp', 'iframe', 'noembed', 'noframes', 'script', 'plaintext'];
  for (const name of names) {
    const text = `Put it into <${name}> or\n<${name.toUpperCase()} src="a">\n\nat **the** end</${name}>.\n\n<div>\n<${name}\n>x\n</div>\n\nBye`;
    const element = drawWhole(text);
    expect(element.textContent.replaceAll(/\s+/g, '')).toBe(
      `Putitinto<${name}>or<${name.toUpperCase()}src="a">attheend</${name}>.<${name}>xBye`,
    );
    expect(element.querySelector('strong')?.textContent).toBe('the');
  }
  expect(drawWhole('A <b>bold</b> <titles>').querySelector('b')).not.toBeNull();
});

test.each([
  ['```tsx\nconst a = 1;\n```', 'tsx', true],
  ['```console\nls # list\n```', 'console', true],
  ['```klingon\nqapla\n```', 'klingon', false],
  ['    plain', 'text', false],
])(
  'a code block shows its language, and is highlighted if the language is known: %j',
  (text, language, isColoured) => {
    const element = drawWhole(text);
    expect(element.querySelector('.code-language')?.textContent).toBe(language);
    expect(element.querySelector('pre > code > span') !== null).toBe(isColoured);
  },
);

test('the copy button says "Copied" only when the clipboard took the code', async () => {
  vi.useFakeTimers();
  const write = vi.spyOn(navigator.clipboard, 'writeText').mockRejectedValueOnce(new Error('refused'));
  const button = drawWhole('```js\nlet a;\n```').querySelector<HTMLButtonElement>('.code-copy');

  button?.click();
  await vi.advanceTimersByTimeAsync(0);
  expect(button?.textContent).toBe('Copy');

  write.mockResolvedValueOnce();
  button?.click();
  await vi.advanceTimersByTimeAsync(0);
  expect(write).toHaveBeenLastCalledWith('let a;');
  expect(button?.textContent).toBe('Copied');
  await vi.advanceTimersByTimeAsync(1500);
  expect(button?.textContent).toBe('Copy');
  vi.useRealTimers();
});

test.each([
  ['10~20분 걸리고, 30~40점', '10~20분 걸리고, 30~40점'],
  ['~~old~~', '<del>old</del>'],
  ['**"고양이 게임"**을 **점수(점)**가', '<strong>"고양이 게임"</strong>을 <strong>점수(점)</strong>가'],
  ['**`index.html`**을', '<strong><code>index.html</code></strong>을'],
  ['정답은**"5"**예요', '정답은<strong>"5"</strong>예요'],
  [
    '5**점**이에요 *a **b** c* ***d***',
    '5<strong>점</strong>이에요 <em>a <strong>b</strong> c</em> <em><strong>d</strong></em>',
  ],
  ['2*3*4 = 24', '2*3*4 = 24'],
  ['**3*4**는 12, **가로*세로**', '<strong>3*4</strong>는 12, <strong>가로*세로</strong>'],
  ['**2*(가로+세로)**, (1+2)*가로, (3+4)*세로', '<strong>2*(가로+세로)</strong>, (1+2)*가로, (3+4)*세로'],
  ['이름(*필수), 나이(*선택)', '이름(*필수), 나이(*선택)'],
  [
    '**이름(*필수)**을 **Age (*optional)**',
    '<strong>이름(*필수)</strong>을 <strong>Age (*optional)</strong>',
  ],
  ['곱하기(*)와 "*"와 3*4', '곱하기(*)와 "*"와 3*4'],
  ['*세금 포함: 3*4000원', '*세금 포함: 3*4000원'],
  ['images/*.png와 images/*.jpg', 'images/*.png와 images/*.jpg'],
  ['*고양이*는 *참 **큰** 개*', '<em>고양이</em>는 <em>참 <strong>큰</strong> 개</em>'],
  ['2**3은 8이고 3**2는 9', '2**3은 8이고 3**2는 9'],
  ['__init__.py _so_', '__init__.py <em>so</em>'],
  ['이제 <canvas>에 <b>그려요</b>', '이제 &lt;canvas&gt;에 <b>그려요</b>'],
  ['글자는 <b>에 넣고<br>끝 </body>', '글자는 &lt;b&gt;에 넣고<br>끝 &lt;/body&gt;'],
  ['three@0.160.0 icon@2x.png a@b.example', 'three@0.160.0 icon@2x.png a@b.example'],
  ['“https://a.example/b”에서', '“<a href="https://a.example/b">https://a.example/b</a>”에서'],
  ['www.a.example에서', '<a href="http://www.a.example">www.a.example</a>에서'],
])('only real formatting changes a sentence: %s', (text, html) => {
  expect(drawWhole(text).innerHTML).toBe(`<p>${html}</p>\n`);
});

test('an unclosed tag at the start of a line is shown as text', () => {
  expect(drawWhole('<h1>은 제목이에요\n\n끝').querySelector('h1')).toBeNull();
  expect(drawWhole('<h1>제목</h1>').querySelector('h1')?.textContent).toBe('제목');
  expect(
    drawWhole('<details><summary>More</summary>text\n\n</details>').querySelector('details'),
  ).not.toBeNull();
});

test.each([
  ['3. 1. 삼일절\n5. 5. 어린이날', []],
  ['2026. 5. 5. 소풍', []],
  ['2026. 5. 5.(화) 소풍', []],
  ['1. 2.5배\n2. 3배', [1, 2]],
  ['1. a\n3. b\n4. c', [1, 3, 4]],
  ['1. a\n1. b\n1. c', [1, 2, 3]],
  ['4. a\n5. b', [4, 5]],
])('list items keep their numbers, and dates are not list items: %j', (text, numbers) => {
  let next = 1;
  const shown = [...drawWhole(text).querySelectorAll('li')].map((item) => {
    const number = item.value || next;
    next = number + 1;
    return number;
  });
  expect(shown).toEqual(numbers);
});

test('a "|" inside code does not end a table cell', () => {
  const cells = drawWhole('| a | b |\n|---|--:|\n| `x || y` | `\\|` |\n\nEnd').querySelectorAll('td');
  expect([...cells].map((cell) => cell.textContent)).toEqual(['x || y', '|']);
  expect(cells[1]?.getAttribute('align')).toBe('right');
});

test('existing items and buttons stay in the page while a list grows', () => {
  const element = document.createElement('div');
  const growing = createGrowingMarkdown(element, t);
  growing.append('- one\n\n  ```js\n  let a;\n  ```\n- tw');
  growing.draw();
  const parts = [...element.querySelectorAll('li:first-child, .code-copy, li:last-child')];
  growing.append('o\n- three');
  growing.draw();
  expect([...element.querySelectorAll('li:not(:last-child), .code-copy')]).toEqual(parts);
  expect(parts.at(-1)?.textContent).toContain('two');
});

test('holds back a line until its Markdown type is certain', () => {
  const element = document.createElement('div');
  const growing = createGrowingMarkdown(element, t);
  growing.append('준비물:\n');
  for (const piece of ['2026', '. 5', '. 5. ']) {
    growing.append(piece);
    growing.draw();
    expect(element.innerHTML).toBe('<p>준비물:</p>\n');
  }
  growing.append('소풍\n- **');
  growing.draw();
  expect(element.innerHTML).toBe('<p>준비물:<br>2026. 5. 5. 소풍</p>\n');
  growing.append('연필**');
  growing.draw();
  expect(element.querySelector('li > strong')?.textContent).toBe('연필');
  growing.append('\n\nEnd\n-');
  growing.finish();
  expect(element.querySelector('h2')?.textContent).toBe('End');
});

test.each(['3.1415926535', '1 2'])(
  'a line of numbers appears as soon as it is certainly text: %s',
  (line) => {
    const element = document.createElement('div');
    const growing = createGrowingMarkdown(element, t);
    const shown = [line.slice(0, -1), line.slice(-1)].map((piece) => {
      growing.append(piece);
      growing.draw();
      return element.textContent.trim();
    });
    expect(shown).toEqual(['', line]);
  },
);

interface DevTools {
  send(method: string): Promise<{ metrics: { name: string; value: number }[] }>;
}

/**
 * Returns the page's CPU time so far. Unlike elapsed time, it doesn't grow while the machine is busy with other work.
 */
async function secondsOfWork(): Promise<number> {
  const devTools = cdp() as DevTools;
  await devTools.send('Performance.enable');
  const { metrics } = await devTools.send('Performance.getMetrics');
  return metrics.find(({ name }) => name === 'ThreadTime')?.value ?? Number.NaN;
}

test.each(['\n', '**a ', '!?', 'a_', '_a;', '"http://a"'])(
  'an endless repetition of %j does not block the page',
  async (piece) => {
    const element = document.createElement('div');
    const growing = createGrowingMarkdown(element, t);
    growing.append(`${piece.repeat(90_000 / piece.length)}*b*`);
    const start = await secondsOfWork();
    growing.draw();
    expect((await secondsOfWork()) - start).toBeLessThan(2);
    expect(element.querySelector('em')?.textContent).toBe('b');
  },
);
