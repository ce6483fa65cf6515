import { abortError } from '@zolt/agent-protocol/errors';

/** Far more than the longest event needs: a tool call that writes a whole file. */
const MAX_LINE_CHARS = 4_000_000;

/** The lines of a response body, each as soon as it is complete. */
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
    reader.cancel().catch(() => undefined); // the pending read reports what went wrong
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
      // A long line arrives in many chunks: only look through what is new.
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
