import type { ViewEvent } from '../../shell';
import type { BrowserEvent } from '../devtools-pipe';

type ConsoleEvent = Extract<ViewEvent, { kind: 'console' }>;

type TranslateUrl = (url: string) => string;

/**
 * Returns a function that reads console messages: from the page, from uncaught errors, or from the browser itself. URLs
 * of scripts are translated to those that the app knows.
 */
export function createConsoleReader(toApp: TranslateUrl): (event: BrowserEvent) => ConsoleEvent | null {
  let lastEntryAt = 0;
  return (event) => {
    if (event.method !== 'Log.entryAdded') return readLine(event, toApp);
    const { timestamp } = event.params.entry;
    if (timestamp <= lastEntryAt) return null; // the browser repeats its own messages for each new page
    lastEntryAt = timestamp;
    return readLine(event, toApp);
  };
}

function readLine({ method, params }: BrowserEvent, toApp: TranslateUrl): ConsoleEvent | null {
  const line = (type: string, text: string, url?: string, lineNumber = 0): ConsoleEvent => ({
    kind: 'console',
    level: LEVELS[type] ?? 'log',
    text,
    ...(url && { source: `${toApp(url)}:${lineNumber + 1}` }),
  });
  switch (method) {
    case 'Runtime.consoleAPICalled': {
      const [caller] = params.stackTrace?.callFrames ?? [];
      return line(params.type, params.args.map(textOf).join(' '), caller?.url, caller?.lineNumber);
    }
    case 'Runtime.exceptionThrown': {
      const { exception, text, url, lineNumber } = params.exceptionDetails;
      return line('error', `${text} ${exception ? textOf(exception) : ''}`.trim(), url, lineNumber);
    }
    case 'Log.entryAdded': {
      const { level, text, url, lineNumber } = params.entry;
      if (text.startsWith('Blocked opening')) return null; // the blocked window is reported as an `open-request`
      return line(level, text, url, lineNumber);
    }
    default:
      return null;
  }
}

const LEVELS: Record<string, ConsoleEvent['level']> = {
  error: 'error',
  assert: 'error',
  warning: 'warning',
  info: 'info',
};

interface RemoteValue {
  value?: unknown;
  unserializableValue?: string;
  description?: string;
  preview?: { properties: { name: string; value?: string }[]; subtype?: string; overflow: boolean };
}

function textOf({ value, unserializableValue, description, preview }: RemoteValue): string {
  if (preview && preview.subtype !== 'error') {
    const isList = preview.subtype === 'array';
    const members = preview.properties.map(({ name, value }) => (isList ? value : `${name}: ${value}`));
    const shown = [...members, ...(preview.overflow ? ['…'] : [])].join(', ');
    return isList ? `[${shown}]` : `{${shown}}`;
  }
  if (value === undefined) return unserializableValue ?? description ?? 'undefined';
  return typeof value === 'object' ? JSON.stringify(value) : String(value);
}
