import { escapeHtml } from '@zolt/agent-protocol/escape-html';
import { getMainLocale } from '@zolt/agent-runtime/i18n/main-texts';

const STYLES = `
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #171717; color: #ededed;
    font: 16px/1.6 system-ui, sans-serif; word-break: keep-all; }
  main { box-sizing: border-box; width: min(90vw, 400px); padding: 32px; border-radius: 12px; background: #1f1f1f;
    border: 1px solid #333; text-align: center; }
  h1 { margin: 0 0 8px; font-size: 22px; }
  p { margin: 0; color: #a8a8a8; text-wrap: balance; }
`;

/**
 * Returns the HTML page that the browser shows after a sign-in. The page closes its own tab if the browser allows that.
 */
export function landingHtml(title: string, message: string): string {
  return `<!doctype html>
<html lang="${getMainLocale()}">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escapeHtml(title)} · Zolt</title>
<style>${STYLES}</style>
</head>
<body>
<main>
<h1>${escapeHtml(title)}</h1>
<p>${escapeHtml(message)}</p>
</main>
<script>addEventListener('load', () => setTimeout(() => window.close(), 800));</script>
</body>
</html>
`;
}
