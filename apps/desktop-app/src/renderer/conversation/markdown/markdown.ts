import DOMPurify, { type Config } from 'dompurify';
import type { Token, Tokens } from 'marked';
import type { Translate } from '../../page';
import { createPart } from '../../widgets/dom';
import { decorateCodeBlocks } from './code-blocks';
import { marked } from './dialect';
import { redrawNodes } from './redraw-nodes';

/** A text that is still arriving. It ends up looking exactly as if the whole text had been drawn at once. */
export interface GrowingMarkdown {
  append(piece: string): void;
  /** Shows all that has arrived, at the cost of the blocks that are still open. */
  draw(): void;
  /** Draws for the last time. */
  finish(): void;
}

/** Colouring a longer code block again with every piece would hold up the page. */
const LONG_CODE_CHARS = 8_000;

/** An answer gets longer only when it repeats itself without end. Drawing its blocks would freeze the window. */
const MAX_FORMATTED_CHARS = 100_000;

const LONG_PLAIN_CHARS = 20_000;

/**
 * The start of a line that may still become a list, a title, a date, bold text, a table or the end of some code. Ten
 * digits in a row are text, and so are two numbers with only a blank between them.
 */
const UNDECIDED_LINE = /^(?:[\s\-=|:`*#.)]|\d(?!\d{9}|\s\d))*$/;

/**
 * The text comes from a model that may quote any web page: nothing in it may look like a control of the
 * page, be found by the page's scripts, or restyle what stands around it.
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

/** The text as markup, for a view that is drawn from markup; its code has neither colours nor copy buttons. */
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
  /** How much of it stands there as it is, once it cannot be drawn as Markdown. */
  let plainChars: number | undefined;
  /** The end of the text, from the first block that may still change. */
  let openText = '';
  let openTokens: Token[] = [];
  let openNodes: ChildNode[] = [];
  let blocksInteract = false;
  let isDrawn = true;

  function readOpenText(): string {
    // As the parser counts line ends; a CR at the very end may be half of one.
    openText = openText.replace(/\r\n|\r(?=[^\n])/g, '\n');
    return openText;
  }

  /** Adds to a long code block at the end. That counts as drawn only once the new lines have their colours too. */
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
    blocksInteract ||= reachBeyondThemselves(finished);

    const closed = [...render(finished, t).childNodes];
    const nodes = redrawNodes(element, openNodes, [...closed, ...render(openTokens, t).childNodes]);
    openNodes = nodes.slice(closed.length);
  }

  /** What cannot be drawn now cannot be drawn with more text either. */
  function drawOrShowPlain(draw: () => void) {
    if (plainChars === undefined) {
      try {
        if (text.length <= MAX_FORMATTED_CHARS) return draw();
      } catch {
        // too much for the parser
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
        const lineStart = readOpenText().lastIndexOf('\n') + 1;
        const isUndecided = UNDECIDED_LINE.test(openText.slice(lineStart));
        const shownText = isUndecided ? openText.slice(0, lineStart) : openText;
        const tokens = marked.lexer(shownText);
        if (!extendLongCode(tokens)) drawOpenBlocks(tokens, shownText);
      });
    },
    finish() {
      drawOrShowPlain(() => {
        if (!isDrawn) drawOpenBlocks(marked.lexer(readOpenText()), openText);
        if (blocksInteract || reachBeyondThemselves(openTokens)) renderMarkdownInto(element, text, t);
      });
    },
  };
}

/** For a text that is too deeply nested for the parser, or trips it up in another way. */
function showPlain(element: HTMLElement, text: string): void {
  element.replaceChildren();
  appendPlain(element, text);
}

/** A long block is followed by a new one where a word ends: the browser lays out all of a block that grows. */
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
 * How many tokens no further text can change: those before a blank line after which one more line is
 * complete. Only that line tells whether a list or an indented block has ended or goes on.
 */
function countFinished(tokens: Token[], text: string): number {
  const lastLineStart = text.lastIndexOf('\n') + 1;
  let position = text.length;
  for (let index = tokens.length - 1; index > 0; index -= 1) {
    const token = tokens[index];
    if (token?.type === 'space' && position < lastLineStart) return index + 1;
    if (isFencedCode(tokens[index - 1])) return index; // it has ended, or nothing would follow it
    position -= token?.raw.length ?? 0;
  }
  return 0;
}

const isFencedCode = (token?: Token): token is Tokens.Code =>
  token?.type === 'code' && token.codeBlockStyle !== 'indented';

/** The code that a text ends with, as far as it is shown. */
function codeAtEnd(tokens: Token[]): string {
  const last = tokens.at(-1);
  return isFencedCode(last) ? last.text.replace(/\n$/, '') : '';
}

/** Link definitions work in the whole text, and raw HTML may leave an element open for what follows. */
function reachBeyondThemselves(tokens: Token[]): boolean {
  let found = false;
  marked.walkTokens(tokens, (token) => {
    found ||= token.type === 'def' || (token.type === 'html' && !/^<br\s*\/?>$/i.test(token.raw));
  });
  return found;
}

const rawLength = (tokens: Token[]) => tokens.reduce((length, token) => length + token.raw.length, 0);
