import DOMPurify, { type Config } from 'dompurify';
import type { Token, Tokens } from 'marked';
import type { Translate } from '../../page';
import { createPart } from '../../widgets/dom';
import { decorateCodeBlocks } from './code-blocks';
import { marked } from './dialect';
import { redrawNodes } from './redraw-nodes';

/** Renders a text that arrives in pieces. The result is the same as if the whole text were rendered at once. */
export interface GrowingMarkdown {
  append(piece: string): void;
  /**
   * Shows the text so far, except a last line whose Markdown type is still uncertain. Only blocks that may still change
   * are rendered again.
   */
  draw(): void;
  /** Call this when the text is complete. */
  finish(): void;
}

/** Highlighting a longer code block again with every piece would block the page. */
const LONG_CODE_CHARS = 8_000;

/** Only an answer that repeats itself endlessly gets longer. Formatting it would freeze the window. */
const MAX_FORMATTED_CHARS = 100_000;

const LONG_PLAIN_CHARS = 20_000;

/**
 * Matches the start of a line that may still become a list, heading, date, bold text, table or the end of a code block.
 * Ten digits in a row are certainly text, and so are two numbers with only a space between them.
 */
const AMBIGUOUS_LINE = /^(?:[\s\-=|:`*#.)]|\d(?!\d{9}|\s\d))*$/;

/**
 * The text comes from a model that may quote any web page. It must not imitate the page's controls, be found by the
 * page's scripts, or restyle the page.
 */
const SANITIZER_CONFIG = {
  RETURN_DOM_FRAGMENT: true,
  USE_PROFILES: { html: true },
  ALLOW_DATA_ATTR: false,
  ALLOW_ARIA_ATTR: false,
  // biome-ignore format: a list to read at a glance
  FORBID_TAGS: [
    'style', 'form', 'input', 'textarea', 'button', 'select', 'option', 'optgroup', 'datalist', 'fieldset',
    'label', 'output', 'dialog', 'audio', 'video', 'source', 'track', 'map', 'area',
  ],
  // biome-ignore format: a list to read at a glance
  FORBID_ATTR: [
    'id', 'name', 'style', 'slot', 'tabindex', 'role', 'autofocus', 'popover', 'popovertarget',
    'popovertargetaction', 'usemap', 'srcset', 'background', 'is',
  ],
} satisfies Config;

const sanitizer = DOMPurify(window);
sanitizer.addHook('uponSanitizeAttribute', (element, attribute) => {
  if (attribute.attrName !== 'class') return;
  const kept = { CODE: /^language-\S+$/, LI: /^task$/ }[element.nodeName];
  attribute.keepAttr = kept?.test(attribute.attrValue) ?? false;
});

export function renderMarkdownInto(element: HTMLElement, text: string, t: Translate): void {
  try {
    if (text.length > MAX_FORMATTED_CHARS) showPlain(element, text);
    else element.replaceChildren(render(marked.lexer(text), t));
  } catch {
    showPlain(element, text);
  }
}

/**
 * Returns the text as HTML, for views that are built from HTML strings. Code gets no highlighting and no copy buttons.
 */
export function renderMarkup(text: string): string {
  const element = createPart('div', '');
  try {
    element.append(sanitizer.sanitize(marked.parse(text) as string, SANITIZER_CONFIG) ?? '');
  } catch {
    showPlain(element, text);
  }
  return element.innerHTML;
}

export function createGrowingMarkdown(element: HTMLElement, t: Translate): GrowingMarkdown {
  let text = '';
  /** Number of characters shown as plain text. Undefined while the text can be rendered as Markdown. */
  let plainChars: number | undefined;
  /** The end of the text, from the first block that may still change. */
  let openText = '';
  let openTokens: Token[] = [];
  let openNodes: ChildNode[] = [];
  let blocksInteract = false;
  let isDrawn = true;

  function normalizeOpenText(): string {
    // The parser counts every line end as `\n`. A final `\r` has to wait, because its `\n` may still arrive.
    openText = openText.replace(/\r\n|\r(?=[^\n])/g, '\n');
    return openText;
  }

  /**
   * Appends new text to a long code block at the end, without highlighting. `isDrawn` stays false, so that `finish`
   * highlights the code.
   */
  function extendLongCode(tokens: Token[]): boolean {
    const shown = codeAtEnd(openTokens);
    const grown = codeAtEnd(tokens);
    const isSame = tokens.length === openTokens.length && shown.length > LONG_CODE_CHARS;
    if (!isSame || !grown.startsWith(shown)) return false;
    [...element.querySelectorAll('pre > code')].at(-1)?.append(grown.slice(shown.length));
    openTokens = tokens;
    return true;
  }

  function drawOpenBlocks(tokens: Token[], shownText: string) {
    const finished = tokens.slice(0, countFinished(tokens, shownText));
    openTokens = tokens.slice(finished.length);
    isDrawn = shownText === openText;
    openText = openText.slice(rawLength(finished));
    blocksInteract ||= affectOtherBlocks(finished);

    const closed = [...render(finished, t).childNodes];
    const nodes = redrawNodes(element, openNodes, [...closed, ...render(openTokens, t).childNodes]);
    openNodes = nodes.slice(closed.length);
  }

  /** If `draw` fails or the text gets too long, shows plain text from then on. */
  function drawOrShowPlain(draw: () => void) {
    if (plainChars === undefined) {
      try {
        if (text.length <= MAX_FORMATTED_CHARS) return draw();
      } catch {
        // the parser failed, for example on deep nesting
      }
      element.replaceChildren();
    }
    appendPlain(element, text.slice(plainChars));
    plainChars = text.length;
  }

  return {
    append(piece) {
      text += piece;
      openText += piece;
      isDrawn = false;
    },
    draw() {
      drawOrShowPlain(() => {
        const lineStart = normalizeOpenText().lastIndexOf('\n') + 1;
        const isAmbiguous = AMBIGUOUS_LINE.test(openText.slice(lineStart));
        const shownText = isAmbiguous ? openText.slice(0, lineStart) : openText;
        const tokens = marked.lexer(shownText);
        if (!extendLongCode(tokens)) drawOpenBlocks(tokens, shownText);
      });
    },
    finish() {
      drawOrShowPlain(() => {
        if (!isDrawn) drawOpenBlocks(marked.lexer(normalizeOpenText()), openText);
        if (blocksInteract || affectOtherBlocks(openTokens)) renderMarkdownInto(element, text, t);
      });
    },
  };
}

/** Shows the text without formatting, if it is too long or the parser fails on it. */
function showPlain(element: HTMLElement, text: string): void {
  element.replaceChildren();
  appendPlain(element, text);
}

/**
 * Appends the text to the last block, or to a new one if the last one is long and ends with a space. The browser lays
 * out a whole block again whenever it grows.
 */
function appendPlain(element: HTMLElement, text: string): void {
  const last = element.lastElementChild;
  const shown = last?.textContent ?? '';
  if (last && (shown.length < LONG_PLAIN_CHARS || /\S$/.test(shown))) last.append(text);
  else element.append(createPart('div', 'message-text', text));
}

function render(tokens: Token[], t: Translate): DocumentFragment {
  const fragment = sanitizer.sanitize(marked.parser(tokens), SANITIZER_CONFIG) ?? new DocumentFragment();
  decorateCodeBlocks(fragment, t);
  return fragment;
}

/**
 * Returns how many tokens can no longer change: those before a blank line that has a complete line after it. Only that
 * line shows whether a list or an indented block continues.
 */
function countFinished(tokens: Token[], text: string): number {
  const lastLineStart = text.lastIndexOf('\n') + 1;
  let position = text.length;
  for (let index = tokens.length - 1; index > 0; index -= 1) {
    const token = tokens[index];
    if (token?.type === 'space' && position < lastLineStart) return index + 1;
    if (isFencedCode(tokens[index - 1])) return index; // a token after the code means that the code has ended
    position -= token?.raw.length ?? 0;
  }
  return 0;
}

const isFencedCode = (token?: Token): token is Tokens.Code =>
  token?.type === 'code' && token.codeBlockStyle !== 'indented';

/** Returns the code block at the end of the text, without its last line end. Empty if there is none. */
function codeAtEnd(tokens: Token[]): string {
  const last = tokens.at(-1);
  return isFencedCode(last) ? last.text.replace(/\n$/, '') : '';
}

/**
 * Whether a token affects other blocks. Link definitions apply to the whole text, and raw HTML may leave an element
 * open.
 */
function affectOtherBlocks(tokens: Token[]): boolean {
  let found = false;
  marked.walkTokens(tokens, (token) => {
    found ||= token.type === 'def' || (token.type === 'html' && !/^<br\s*\/?>$/i.test(token.raw));
  });
  return found;
}

const rawLength = (tokens: Token[]) => tokens.reduce((length, token) => length + token.raw.length, 0);
