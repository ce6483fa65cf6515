import { shortenText } from '@zolt/agent-protocol/whole-characters';

/** One message of the page beside the chat, or about it. */
export interface PreviewConsoleEntry {
  level: 'error' | 'warning' | 'info' | 'log';
  text: string;
  /** The script's address and line. */
  source?: string;
}

const MAX_ENTRIES = 300;
/** Pages write whole pictures as text, which no conversation has room for. */
const MAX_TEXT_CHARS = 10_000;
const MAX_REPORT_CHARS = 60_000;

let entries: PreviewConsoleEntry[] = [];

/** Keeps the newest messages since the current page began to load. */
export function pushPreviewConsole(entry: PreviewConsoleEntry): void {
  const text = shortenText(entry.text, MAX_TEXT_CHARS);
  entries = [...entries, { ...entry, text }].slice(-MAX_ENTRIES);
}

export function getPreviewConsole(): readonly PreviewConsoleEntry[] {
  return entries;
}

export function clearPreviewConsole(): void {
  entries = [];
}

/** One line for each message, for the model; of very many, the newest. */
export function formatPreviewConsole(
  all: readonly PreviewConsoleEntry[],
  { errorsOnly = false }: { errorsOnly?: boolean } = {},
): string {
  const shown = all.filter(({ level }) => !errorsOnly || level === 'error' || level === 'warning');
  if (shown.length === 0) {
    return errorsOnly ? '미리보기 콘솔에 오류/경고가 없습니다.' : '미리보기 콘솔 출력이 없습니다.';
  }
  const report = shown
    .map(({ level, text, source }) => `[${level}] ${text}${source ? ` (${source})` : ''}`)
    .join('\n');
  if (report.length <= MAX_REPORT_CHARS) return report;
  const newest = report.slice(-MAX_REPORT_CHARS);
  return `…[earlier output truncated]\n${newest.slice(newest.indexOf('\n') + 1)}`;
}
