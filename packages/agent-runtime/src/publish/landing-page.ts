import { escapeHtml } from '@zolt/agent-protocol/escape-html';

const STYLES = `
  body { margin: 0; min-height: 100vh; display: grid; place-items: center; background: #f6f7f9; color: #1a1c1f;
    font: 16px/1.6 system-ui, sans-serif; }
  main { box-sizing: border-box; width: min(90vw, 480px); padding: 32px; border-radius: 12px; background: #fff;
    border: 1px solid #dfe2e8; }
  h1 { margin: 0 0 8px; font-size: 24px; }
  a { color: #1d5fd1; overflow-wrap: anywhere; }
`;

/** The first page of a project that has none: it leads to the others. */
export function buildLandingPage(files: readonly { relPath: string }[]): string {
  const pages = files
    .map(({ relPath }) => relPath)
    .filter((path) => /\.html?$/i.test(path))
    .sort()
    .map(escapeHtml);
  const links = pages.map((path) => `<li><a href="./${path}">${path}</a></li>`).join('\n');
  return `<!doctype html>
<html lang="ko">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>내 프로젝트</title>
<style>${STYLES}</style>
</head>
<body>
<main>
<h1>내 프로젝트</h1>
<p>이 프로젝트에 담긴 페이지들이에요. 하나를 골라 열어 보세요.</p>
${links ? `<ul>\n${links}\n</ul>` : '<p>아직 웹페이지(index.html)가 없어요. 만들고 나서 다시 배포해 주세요.</p>'}
</main>
</body>
</html>
`;
}
