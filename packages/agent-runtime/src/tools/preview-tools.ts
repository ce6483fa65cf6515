import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { getRunnerPlatform } from '@zolt/runner-core/platform/index';
import { formatPreviewConsole, type PreviewConsoleEntry } from '../preview/preview-console';
import { parseWebUrl } from '../web-url';
import { resolveStoredPath } from './portable/workspace-policy';
import { errorResult, textResult } from './results';

export interface PreviewConsoleSnapshot {
  /** Whether a preview is open. */
  attached: boolean;
  entries: readonly PreviewConsoleEntry[];
  /** Tells the model that the page is not up to date, or may not be its own. */
  note?: string;
}

export interface PreviewCapture {
  mediaType: 'image/png';
  /** In base64. */
  data: string;
  /** Tells the model that the page is not up to date. */
  note?: string;
}

/** `reason` tells the model why it must not see the preview. Null if there is nothing to see. */
export type PreviewCaptureResult = PreviewCapture | { reason: string } | null;

/** What the agent can do on the page in the preview. */
export type PreviewAction =
  { kind: 'click'; selector: string } | { kind: 'type'; selector: string; text: string };

/** `detail` describes the clicked or filled element. `reason` tells the model what went wrong. */
export type PreviewActionOutcome = { ok: true; detail: string } | { ok: false; reason: string };

export type WebPageOpenResult = { ok: true } | { ok: false; reason: string };

type Interact = (action: PreviewAction, signal: AbortSignal) => Promise<PreviewActionOutcome>;

export async function executePreviewOpen(
  input: unknown,
  root: string,
  openPreviewPath: (path: string) => Promise<WebPageOpenResult>,
): Promise<ToolContentItem[]> {
  const path = textOf(input, 'path').trim();
  if (!path) return errorResult('path(워크스페이스 기준 상대 경로)가 필요합니다.');
  const file = await resolveStoredPath(root, path);
  if (!file.ok) return errorResult(`미리보기를 열 수 없습니다: ${file.reason}`);
  const { absolute, relative } = file.path;
  const status = await getRunnerPlatform()
    .fs.stat(absolute)
    .catch(() => undefined);
  if (!status) return errorResult(`파일을 찾을 수 없습니다: ${relative} (빌드가 끝났는지 경로를 확인하세요)`);
  if (!status.isFile) return errorResult(`파일이 아닙니다(폴더는 열 수 없음): ${relative}`);
  const outcome = await openPreviewPath(relative);
  return outcome.ok ? textResult(`미리보기에 ${relative} 를 열었습니다.`) : errorResult(outcome.reason);
}

export async function executeBrowserOpen(
  input: unknown,
  openWebPage: (url: string, signal: AbortSignal) => Promise<WebPageOpenResult>,
  signal: AbortSignal,
): Promise<ToolContentItem[]> {
  const url = textOf(input, 'url').trim();
  if (!url) return errorResult('url이 필요합니다.');
  if (!isBrowsableUrl(url)) {
    return errorResult(`열 수 없는 주소입니다: ${url} (http 또는 https 주소만 열 수 있습니다)`);
  }
  const outcome = await openWebPage(url, signal);
  if (!outcome.ok) return errorResult(outcome.reason);
  return textResult(`미리보기에서 ${url} 를 열었습니다. preview_screenshot 으로 화면을 확인하세요.`);
}

export async function executePreviewClick(
  input: unknown,
  interact: Interact,
  signal: AbortSignal,
): Promise<ToolContentItem[]> {
  const selector = textOf(input, 'selector').trim();
  if (!selector) return errorResult('selector가 필요합니다.');
  const outcome = await interact({ kind: 'click', selector }, signal);
  if (!outcome.ok) return errorResult(outcome.reason);
  return textResult(`${outcome.detail} 를 클릭했습니다. preview_screenshot 으로 결과를 확인하세요.`);
}

export async function executePreviewType(
  input: unknown,
  interact: Interact,
  signal: AbortSignal,
): Promise<ToolContentItem[]> {
  const selector = textOf(input, 'selector').trim();
  if (!selector) return errorResult('selector가 필요합니다.');
  const outcome = await interact({ kind: 'type', selector, text: textOf(input, 'text') }, signal);
  if (!outcome.ok) return errorResult(outcome.reason);
  return textResult(`${outcome.detail} 에 입력했습니다. preview_screenshot 으로 결과를 확인하세요.`);
}

export async function executePreviewScreenshot(
  capture: (signal: AbortSignal) => Promise<PreviewCaptureResult>,
  signal: AbortSignal,
): Promise<ToolContentItem[]> {
  const picture = await capture(signal);
  if (picture && 'reason' in picture) return errorResult(picture.reason);
  if (picture) {
    const { note, ...image } = picture;
    return [...(note ? textResult(note) : []), { type: 'image', ...image, detail: 'high' }];
  }
  return errorResult(
    '렌더된 미리보기가 없습니다. 미리보기 탭을 열고 정적 페이지나 개발 서버를 띄운 뒤 다시 시도하세요.',
  );
}

export async function executePreviewConsole(
  input: unknown,
  read: (signal: AbortSignal) => Promise<PreviewConsoleSnapshot>,
  signal: AbortSignal,
): Promise<ToolContentItem[]> {
  const { attached, entries, note } = await read(signal);
  if (!attached) return errorResult('미리보기가 열려 있지 않습니다. 먼저 미리보기를 연 뒤 다시 확인하세요.');
  const { all } = input as { all?: boolean };
  const report = formatPreviewConsole(entries, { errorsOnly: all !== true });
  return textResult(note ? `${report}\n${note}` : report);
}

export function isBrowsableUrl(text: string): boolean {
  return parseWebUrl(text) !== undefined;
}

/** The tool's schema allows only strings here, so the type need not be checked. */
function textOf(input: unknown, field: string): string {
  return (input as Record<string, string>)[field] ?? '';
}
