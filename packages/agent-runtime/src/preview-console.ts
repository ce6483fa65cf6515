/** One message of the page beside the chat, or about it. */
export interface PreviewConsoleEntry {
  level: 'error' | 'warning' | 'info' | 'log';
  text: string;
  /** The script's address and line. */
  source?: string;
}

const MAX_ENTRIES = 300;

let entries: PreviewConsoleEntry[] = [];

/** Keeps the newest messages since the current page began to load. */
export function pushPreviewConsole(entry: PreviewConsoleEntry): void {
  entries = [...entries, entry].slice(-MAX_ENTRIES);
}

export function getPreviewConsole(): readonly PreviewConsoleEntry[] {
  return entries;
}

export function clearPreviewConsole(): void {
  entries = [];
}

/** One line for each message, for the model. */
export function formatPreviewConsole(
  all: readonly PreviewConsoleEntry[],
  { errorsOnly = false }: { errorsOnly?: boolean } = {},
): string {
  const shown = all.filter(({ level }) => !errorsOnly || level === 'error' || level === 'warning');
  if (shown.length === 0) {
    return errorsOnly ? '미리보기 콘솔에 오류/경고가 없습니다.' : '미리보기 콘솔 출력이 없습니다.';
  }
  return shown
    .map(({ level, text, source }) => `[${level}] ${text}${source ? ` (${source})` : ''}`)
    .join('\n');
}
