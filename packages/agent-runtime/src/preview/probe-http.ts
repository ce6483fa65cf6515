import { get } from 'node:http';

const PROBE_TIMEOUT_MS = 1_500;

/** Whether a server answers at all; what it answers does not matter. */
export function probeHttp(url: string, timeoutMs = PROBE_TIMEOUT_MS): Promise<boolean> {
  return new Promise((answer) => {
    const request = get(url, (response) => {
      response.on('error', () => {}).resume();
      answer(true);
    });
    request.setTimeout(timeoutMs, () => request.destroy());
    request.on('error', () => answer(false)).on('close', () => answer(false));
  });
}
