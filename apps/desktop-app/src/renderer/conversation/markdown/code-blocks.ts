import hljs from 'highlight.js/lib/core';
import bash from 'highlight.js/lib/languages/bash';
import css from 'highlight.js/lib/languages/css';
import javascript from 'highlight.js/lib/languages/javascript';
import json from 'highlight.js/lib/languages/json';
import markdown from 'highlight.js/lib/languages/markdown';
import python from 'highlight.js/lib/languages/python';
import shell from 'highlight.js/lib/languages/shell';
import sql from 'highlight.js/lib/languages/sql';
import typescript from 'highlight.js/lib/languages/typescript';
import xml from 'highlight.js/lib/languages/xml';
import type { Translate } from '../../page';
import { createCopyButton } from '../../widgets/copy-button';
import { createPart } from '../../widgets/dom';

const GRAMMARS = { bash, css, javascript, json, markdown, python, shell, sql, typescript, xml };
/** Highlighting blocks the page: for a quarter of a second at this length, for seconds with a large file. */
const MAX_COLOURED_CHARS = 50_000;

for (const [name, grammar] of Object.entries(GRAMMARS)) hljs.registerLanguage(name, grammar);
// By default, `console` means the "shell" grammar, which expects a prompt before every command.
hljs.registerAliases(['console'], { languageName: 'bash' });

/** Highlights every code block in `root`, and adds a header with the language and a copy button. */
export function decorateCodeBlocks(root: ParentNode, t: Translate): void {
  for (const code of root.querySelectorAll('pre > code')) {
    const languageClass = [...code.classList].find((name) => name.startsWith('language-'));
    const language = languageClass?.slice('language-'.length) ?? '';
    // With a final line end, a copied command would run as soon as it is pasted into a terminal.
    if (code.lastChild instanceof Text) code.lastChild.data = code.lastChild.data.replace(/\n$/, '');
    highlight(code, language);

    const block = createPart('div', 'code-block');
    code.parentElement?.replaceWith(block);
    block.append(createHeader(block, language, t), code.parentElement ?? code);
  }
}

/** Highlights the code. It stays plain if its language is unknown or it is very long. */
export function highlight(code: Element, language: string) {
  if (!hljs.getLanguage(language) || code.textContent.length > MAX_COLOURED_CHARS) return;
  try {
    code.innerHTML = hljs.highlight(code.textContent, { language, ignoreIllegals: true }).value;
  } catch {
    // If the highlighter fails, the code stays plain but complete.
  }
}

function createHeader(block: Element, language: string, t: Translate) {
  const header = createPart('div', 'code-header');
  const copy = createCopyButton('code-copy', () => block.querySelector('code')?.textContent ?? '', t);
  header.append(createPart('span', 'code-language', language || 'text'), copy);
  return header;
}
