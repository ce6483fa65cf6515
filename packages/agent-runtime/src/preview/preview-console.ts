import { shortenText } from '@zolt/agent-protocol/whole-characters';

/** A console message of the project's page, or a message of the app about that page. */
export interface PreviewConsoleEntry {
  level: 'error' | 'warning' | 'info' | 'log';
  text: string;
  /** The URL and line of the script that logged the message. */
  source?: string;
}

const MAX_ENTRIES = 300;
/** Limit for one message. A page may log a whole picture as text, which would not fit into the agent's conversation. */
const MAX_TEXT_CHARS = 10_000;
const MAX_REPORT_CHARS = 60_000;

/** The newest messages since the current page began to load. */
let entries: PreviewConsoleEntry[] = [];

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

/** Lists the messages for the model. Drops the oldest ones if the text gets too long. */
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
