import { abortError } from '@zolt/agent-protocol/errors';

/** Far longer than any valid event. The longest ones are tool calls that write a whole file. */
const MAX_LINE_CHARS = 4_000_000;

/** Yields each line of a response body as soon as it is complete. */
export async function* readNdjsonLines(response: Response, signal: AbortSignal): AsyncGenerator<string> {
  if (!response.body) {
    for (const line of (await response.text()).split(/\r?\n/)) {
      throwIfAborted(signal);
      yield line.trim();
    }
    return;
  }

  const reader = response.body.getReader();
  const stopReading = () => {
    reader.cancel().catch(() => undefined); // the pending read reports the error
  };
  signal.addEventListener('abort', stopReading);
  const decoder = new TextDecoder();
  let rest = '';
  try {
    for (;;) {
      throwIfAborted(signal);
      const { done, value } = await reader.read();
      throwIfAborted(signal);
      const text = decoder.decode(value, { stream: !done });
      // Searches only the new text for line ends, since a long line arrives in many chunks.
      if (text.includes('\n')) {
        const lines = (rest + text).split('\n');
        rest = lines.pop() ?? '';
        for (const line of lines) {
          yield withoutCarriageReturn(line);
          throwIfAborted(signal);
        }
      } else {
        rest += text;
      }
      if (rest.length > MAX_LINE_CHARS) throw new Error('the service sent a line without end');
      if (done) break;
    }
    if (rest) yield withoutCarriageReturn(rest);
  } finally {
    signal.removeEventListener('abort', stopReading);
    stopReading();
  }
}

export function throwIfAborted(signal: AbortSignal): void {
  if (signal.aborted) throw abortError(typeof signal.reason === 'string' ? signal.reason : 'aborted');
}

function withoutCarriageReturn(line: string): string {
  return line.endsWith('\r') ? line.slice(0, -1) : line;
}
