/**
 * Shared by all lessons: the language switch, copy buttons, and helpers for scripts that draw.
 *
 * A lesson is a folder with an `index.html`. Because of the content security policy, the page may load only its own
 * files, the files in this folder, and `data:` pictures:
 *
 *     <!doctype html>
 *     <html lang="ko">
 *       <head>
 *         <meta charset="utf-8" />
 *         <meta name="viewport" content="width=device-width" />
 *         <title>…</title>
 *         <link rel="stylesheet" href="../shared/lesson.css" />
 *         <script type="module" src="../shared/lesson.js" blocking="render"></script>
 *       </head>
 *       <body>
 *         <header>
 *           <h1><span lang="ko">…</span><span lang="en">…</span></h1>
 *           <p lang="ko">…</p>
 *           <p lang="en">…</p>
 *         </header>
 *         <main>…</main>
 *       </body>
 *     </html>
 *
 * Write every text in both languages, marked with `lang`. The page shows only the chosen language. Scripts create such
 * texts with `both({ ko, en })`.
 *
 * `<button data-copies="ID"></button>` copies the visible text of the element with that id.
 */

const LANGUAGES = { ko: '한국어', en: 'English' };
const COPY = { ko: '문장 복사', en: 'Copy' };
const COPIED = { ko: '복사했어요', en: 'Copied' };
const SELECTED = { ko: 'Ctrl+C를 눌러요', en: 'Press Ctrl+C' };
const NOTICE_MS = 1_500;

const root = document.documentElement;
const darkTheme = matchMedia('(prefers-color-scheme: dark)');

/** The language that the student reads: 'ko' or 'en'. */
export const language = () => root.lang;

/** Returns a fragment with the text in both languages. The page shows only the chosen language. */
export function both(texts) {
  const piece = new DocumentFragment();
  for (const lang of Object.keys(LANGUAGES)) {
    piece.append(Object.assign(document.createElement('span'), { lang, textContent: texts[lang] }));
  }
  return piece;
}

/** Creates an element, such as `make('td', { className: 'top' }, both(name))`. */
export function make(tag, properties, ...children) {
  const element = Object.assign(document.createElement(tag), properties);
  element.append(...children);
  return element;
}

/** Returns a colour of `lesson.css` in the current theme, for drawing: `colour('accent')`. */
export const colour = (name) => getComputedStyle(root).getPropertyValue(`--${name}`);

/** Calls `draw` now, and again whenever the language or the theme changes. */
export function keepDrawn(draw) {
  draw();
  root.addEventListener('languagechange', draw);
  darkTheme.addEventListener('change', draw);
}

function setLanguage(lang) {
  root.lang = lang;
  document.title = document.querySelector(`h1 [lang="${lang}"]`)?.textContent ?? '';
  for (const button of document.querySelectorAll('.languages button')) {
    button.setAttribute('aria-pressed', String(button.dataset.language === lang));
  }
  root.dispatchEvent(new Event('languagechange'));
}

/** Copies by selecting the text, which needs no permission. If that fails, the student can press Ctrl+C. */
function copy(button) {
  getSelection().selectAllChildren(document.getElementById(button.dataset.copies));
  button.replaceChildren(both(document.execCommand('copy') ? COPIED : SELECTED));
  setTimeout(() => button.replaceChildren(both(COPY)), NOTICE_MS);
}

const languages = Object.assign(document.createElement('div'), { className: 'languages' });
for (const [lang, name] of Object.entries(LANGUAGES)) {
  const button = Object.assign(document.createElement('button'), { textContent: name });
  button.dataset.language = lang;
  button.addEventListener('click', () => setLanguage(lang));
  languages.append(button);
}
document.querySelector('h1')?.after(languages);

for (const button of document.querySelectorAll('[data-copies]')) {
  button.setAttribute('aria-live', 'polite');
  button.replaceChildren(both(COPY));
  button.addEventListener('click', () => copy(button));
}

/** The app passes its language in the page's URL. */
const chosen = new URLSearchParams(location.search).get('lang') ?? navigator.language;
setLanguage(chosen.startsWith('ko') ? 'ko' : 'en');
