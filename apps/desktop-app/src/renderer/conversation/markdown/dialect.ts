import { trimBareAddress } from '@zolt/agent-protocol/bare-address';
import { type Lexer, Marked, Tokenizer, type Tokens } from 'marked';
import { type Emphasis, findEmphasis } from './emphasis';

/** As HTML, these tags would swallow the text after them. They are shown as text instead. */
const SWALLOWING_TAG =
  '<(?=/?(?:title|textarea|style|xmp|iframe|noembed|noframes|script|plaintext)(?:[\\s/>]|$))';
const SWALLOWING_TAGS = new RegExp(SWALLOWING_TAG, 'gi');
const STARTS_SWALLOWING = new RegExp(`^${SWALLOWING_TAG}`, 'i');

/** Only these tags format text within a line. Others are words, as in "draw on the <canvas>". */
const FORMATTING_TAG = /^<\/?(b|strong|i|em|u|s|del|ins|mark|small|sub|sup|kbd|code|br|span|a)(?=[\s/>])/i;
const TAG_BEFORE_TEXT = /^ {0,3}<\/?([a-z][a-z\d]*)(?:\s[^<>]*)?>[ \t]*[^<\s]/i;

/** Matches a date such as "3. 1." or "2026. 5. 5.(화)", which is no list item. */
const STARTS_WITH_DATE = /^ {0,3}\d+\.(?:[ \t]+\d+\.){1,2}(?![ \t]+\d+\.)(?!\d)/;

const INLINE_CODE = /(?<!`)(`+)(?!`)[^\n]*?[^`\n]\1(?!`)/g;
/** Bare URLs start like this. Bare mail addresses don't become links, because "icon@2x.png" looks like one. */
const STARTS_WITH_URL = /^(?:https?:|ftp:|www\.|mailto:)/i;
const MAX_PIECE_CHARS = 1000;
/** Longer than any real URL. Without a limit, every URL in a long row would be scanned to the end of the row. */
const MAX_URL_CHARS = 4000;
/** Without a limit, each unclosed underscore would scan the whole text again. */
const NEARBY_UNDERSCORES = /^(?:_+[^_]*){1,32}/;
/** Replaces a "|" inside code while a table is parsed, so that it doesn't end the cell. */
const HIDDEN_PIPE = '\uE000';

/** Parses Markdown as language models write it, also in Korean sentences. */
export const marked = new Marked({
  gfm: true,
  breaks: true,
  async: false,
  // A rule returns `false` to fall back to the default rule, and `undefined` if it doesn't match.
  tokenizer: {
    html: (text) => (STARTS_SWALLOWING.test(text) || startsSentence(text) ? undefined : false),
    tag: (text) => (formatsText(text) ? false : undefined),
    list: (text) => (STARTS_WITH_DATE.test(text) ? undefined : false),
    del: (text) => (text.startsWith('~~') ? false : undefined),
    emStrong(text, masked, before) {
      const start = masked.length - text.length;
      if (text.startsWith('*')) return readStars(this.lexer, text, findEmphasis(masked, start));
      // Double underscores don't make text bold, because they belong to names such as "__init__".
      if (text.startsWith('__') || masked[start - 1] === '_') return undefined;
      const { length } = NEARBY_UNDERSCORES.exec(masked.slice(start))?.[0] ?? '';
      const near = masked.slice(Math.max(0, start - 2), start + length);
      return Tokenizer.prototype.emStrong.call(this, text.slice(0, length), near, before);
    },
    // The default rule may scan all remaining text for each piece, so it gets only a part of the text at a time.
    inlineText(text) {
      if (text.length <= MAX_PIECE_CHARS) return false;
      const blank = text.lastIndexOf(' ', MAX_PIECE_CHARS);
      return Tokenizer.prototype.inlineText.call(this, text.slice(0, blank > 0 ? blank : MAX_PIECE_CHARS));
    },
    url(text) {
      if (!STARTS_WITH_URL.test(text)) return undefined;
      const link = Tokenizer.prototype.url.call(this, text.slice(0, MAX_URL_CHARS));
      if (!link) return undefined;
      const address = trimBareAddress(link.raw);
      const href = link.href.slice(0, link.href.length - link.raw.length + address.length);
      return {
        ...link,
        raw: address,
        text: address,
        href,
        tokens: [{ type: 'text', raw: address, text: address }],
      };
    },
    table(text) {
      const end = text.search(/\n[ \t]*(?:\n|$)/);
      const rows = end === -1 ? text : text.slice(0, end);
      if (!rows.includes('`')) return false;
      const hidden = rows.replace(INLINE_CODE, (code) => code.replace(/(?<!\\)\|/g, HIDDEN_PIPE));
      const table = Tokenizer.prototype.table.call(this, hidden + text.slice(rows.length));
      return table && { ...table, raw: text.slice(0, table.raw.length) };
    },
    codespan(text) {
      const code = Tokenizer.prototype.codespan.call(this, text);
      return code && { ...code, text: code.text.replaceAll(HIDDEN_PIPE, '|') };
    },
  },
  renderer: {
    // The sanitizer removes checkboxes, so a character takes their place.
    checkbox: ({ checked }) => (checked ? '☑ ' : '☐ '),
    // The window loads only images whose data is in the text. For others, a link lets the student open them.
    image({ href, title, text, tokens }) {
      if (href.startsWith('data:')) return false;
      const words = text ? tokens : [{ type: 'text', raw: href, text: href }];
      return this.link({ type: 'link', raw: '', href, title, text, tokens: words });
    },
    list({ ordered, items }) {
      const numbers = ordered ? numbersOf(items) : [];
      const lines = items.map(({ task, tokens }, index) => {
        const number = numbers[index];
        const isCounted = number === (index === 0 ? 1 : (numbers[index - 1] ?? 0) + 1);
        const value = number === undefined || isCounted ? '' : ` value="${number}"`;
        return `<li${task ? ' class="task"' : ''}${value}>${this.parser.parse(tokens)}</li>\n`;
      });
      const name = ordered ? 'ol' : 'ul';
      return `<${name}>\n${lines.join('')}</${name}>\n`;
    },
    html: ({ text }) => text.replace(SWALLOWING_TAGS, '&lt;'),
  },
});

/** Whether the tag formats text. Except for `<br>`, an unclosed tag is a word, as in "put it into a <span>". */
function formatsText(text: string): boolean {
  const [start, name = ''] = FORMATTING_TAG.exec(text) ?? [];
  if (!start) return false;
  return (
    start.startsWith('</') || /^br$/i.test(name) || text.toLowerCase().includes(`</${name.toLowerCase()}>`)
  );
}

/** Whether a tag at the start of a line is a word of its sentence, as in "<h1> is the title". */
function startsSentence(text: string): boolean {
  const [start, name = ''] = TAG_BEFORE_TEXT.exec(text) ?? [];
  if (!start || /^(?:details|table)$/i.test(name)) return false;
  const block = text.split(/\n[ \t]*\n/, 1)[0] ?? '';
  return !block.toLowerCase().includes(`</${name.toLowerCase()}`, start.length);
}

function readStars(lexer: Lexer, text: string, emphasis: Emphasis | undefined) {
  if (!emphasis) return undefined;
  const raw = text.slice(0, emphasis.length);
  const inner = emphasis.isStrong ? raw.slice(2, -2) : raw.slice(1, -1);
  const parts = { raw, text: inner, tokens: lexer.inlineTokens(inner) };
  return emphasis.isStrong ? { type: 'strong' as const, ...parts } : { type: 'em' as const, ...parts };
}

/** Returns the numbers as written. If all items begin with "1.", they are counted instead. */
function numbersOf(items: Tokens.ListItem[]): number[] {
  const written = items.map(({ raw }) => Number.parseInt(raw, 10));
  return written.every((number) => number === 1) ? written.map((_, index) => index + 1) : written;
}
