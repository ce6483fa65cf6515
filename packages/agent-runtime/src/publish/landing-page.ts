import { escapeHtml } from '@zolt/agent-protocol/escape-html';
import { type CatalogueKey, translate } from '../i18n/catalog';

const STYLES = `
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #f6f7f9; color: #1a1c1f;
    font: 16px/1.6 system-ui, sans-serif; }
  main { box-sizing: border-box; width: min(90vw, 480px); padding: 32px; border-radius: 12px; background: #fff;
    border: 1px solid #dfe2e8; }
  h1 { margin: 0 0 8px; font-size: 24px; }
  a { color: #1d5fd1; overflow-wrap: anywhere; }
`;

/** Generates the start page of a site that has none, with links to the other pages. */
export function buildLandingPage(files: readonly { relPath: string }[], locale: 'ko' | 'en' = 'ko'): string {
  const t = (key: CatalogueKey) => translate(locale, key);
  const links = files
    .map(({ relPath }) => relPath)
    .filter((path) => /\.html?$/i.test(path))
    .sort()
    .map((path) => `<li><a href="./${escapeHtml(hrefOf(path))}">${escapeHtml(path)}</a></li>`)
    .join('\n');
  return `<!doctype html>
<html lang="${locale}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${t('landing.title')}</title>
<style>${STYLES}</style>
</head>
<body>
<main>
<h1>${t('landing.title')}</h1>
<p>${t('landing.intro')}</p>
${links ? `<ul>\n${links}\n</ul>` : `<p>${t('landing.noPages')}</p>`}
</main>
</body>
</html>
`;
}

/** Escapes only `%`, `#` and `?`, because browsers encode all other characters themselves. */
function hrefOf(path: string): string {
  return path.replace(/[%#?]/g, encodeURIComponent);
}
