import { compile } from 'html-to-text';

/** A text that may have been cut at its end. */
export interface PartialText {
  text: string;
  cut: boolean;
}

/**
 * The parser's time grows with the square of the nesting depth, so a page of nothing but opening tags could block the
 * whole process. This many tags take less than a second.
 */
const MAX_TAGS = 50_000;
const MAX_DEPTH = 500;

const convert = compile({
  wordwrap: false,
  limits: { maxDepth: MAX_DEPTH },
  formatters: {
    // Omits the picture's URL, which may be a data URL with the whole picture.
    altText: (element, _walk, builder) => builder.addInline(element.attribs?.alt ?? ''),
  },
  selectors: [
    ...['h1', 'h2', 'h3', 'h4', 'h5', 'h6'].map((selector) => ({ selector, options: { uppercase: false } })),
    { selector: 'img', format: 'altText' },
    // One line per row. The converter's own table format pads every cell, and hangs on a huge `colspan`.
    { selector: 'table', format: 'block' },
    { selector: 'tr', format: 'block', options: { leadingLineBreaks: 1, trailingLineBreaks: 1 } },
    ...['th', 'td'].map((selector) => ({ selector, format: 'inlineSurround', options: { suffix: '\t' } })),
  ],
});

export function htmlToPlainText({ text: html, cut }: PartialText): PartialText {
  const end = endOfTags(html);
  return { text: convert(html.slice(0, end)), cut: cut || end < html.length };
}

function endOfTags(html: string): number {
  let position = -1;
  for (let tags = 0; tags <= MAX_TAGS; tags++) {
    position = html.indexOf('<', position + 1);
    if (position < 0) return html.length;
  }
  return position;
}
