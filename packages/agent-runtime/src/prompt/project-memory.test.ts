import { createServer, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterEach, expect, test } from 'vitest';
import { fetchProjectMemory } from './project-memory';

let server: Server | undefined;

afterEach(() => {
  server?.closeAllConnections();
  server?.close();
});

async function fetchFrom(answer: RequestListener, timeoutMs = 200): Promise<string | undefined> {
  const started = createServer(answer);
  server = started;
  await new Promise<void>((resolve) => started.listen(0, '127.0.0.1', resolve));
  const { port } = started.address() as AddressInfo;
  return fetchProjectMemory({ baseUrl: `http://127.0.0.1:${port}//`, token: 'abc', timeoutMs });
}

test("asks the web platform with the student's token", async () => {
  let asked: unknown;
  const block = await fetchFrom(({ method, url, headers }, response) => {
    asked = [method, url, headers.authorization, headers.accept];
    response.end(JSON.stringify({ systemBlock: '  A cat game.\n', other: 1 }));
  }, 10_000);
  expect(block).toBe('A cat game.');
  expect(asked).toEqual(['GET', '/api/zolt-agent/project-context', 'Bearer abc', 'application/json']);
});

test.each<[string, RequestListener]>([
  ['refusal', (_, response) => response.writeHead(404).end('{"systemBlock":"x"}')],
  ['blank block', (_, response) => response.end('{"systemBlock":" "}')],
  ['body that is no JSON', (_, response) => response.end('<html>')],
  ['body that does not end', (_, response) => void response.write('{"systemBlock":"x"')],
  ['lost connection', ({ socket }) => void socket.destroy()],
])('a %s leaves the agent without project memory', async (_, answer) => {
  expect(await fetchFrom(answer)).toBeUndefined();
});
