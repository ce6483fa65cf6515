/*
 * Runs the takeover against real servers and processes on this computer: a scripted server without
 * proof, a local server that steps aside, and a process that has to be killed. Each test gets its
 * own data folder, where the takeover looks for the saved process id.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  type LocalServer,
  type LocalServerOptions,
  startLocalServer,
} from '@zolt/agent-runtime/office/local-server';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { takeOverFromDaemon } from './daemon-takeover';

let userDataDir: string;
beforeEach(() => {
  userDataDir = mkdtempSync(join(tmpdir(), 'zolt-takeover-'));
});
afterEach(() => {
  // Puts the real timers back, so that a clock sped up in one test does not reach the next.
  vi.restoreAllMocks();
  rmSync(userDataDir, { recursive: true });
});

const takeOver = (port: number, token = 'office-token') =>
  takeOverFromDaemon({ port, userDataDir, officeToken: async () => token });

async function listen(answer: RequestListener) {
  // Port 0 lets the system pick a free port.
  const server = createServer(answer).listen(0, '127.0.0.1');
  await once(server, 'listening');
  return { server, port: (server.address() as AddressInfo).port };
}

it('waits for a busy daemon that was asked to exit', async () => {
  const asked: unknown[] = [];
  const { server, port } = await listen(({ method }, response) => {
    asked.push(method);
    // Request 1 is the health check and request 2 the call to step aside. Request 3 gets no answer
    // and times out, which counts as a port still in use. Request 4 loses its connection, which
    // counts as a free port.
    if (asked.length <= 2) response.end('{"host":"daemon"}');
    if (asked.length < 4) return;
    server.close();
    server.closeAllConnections();
  });
  expect(await takeOver(port)).toBe('stranger'); // the server sent no proof
  expect(asked).toEqual(['GET', 'POST', 'GET', 'GET']);
});

it('ends a daemon only with proof of the shared token', async () => {
  const onStepAside = vi.fn(() => void daemon.close());
  const services = {
    port: 0,
    token: 'office-token',
    host: 'daemon',
    getAllowedOrigins: () => [],
    getHost: () => null,
  };
  const daemon: LocalServer = await startLocalServer({
    ...(services as unknown as LocalServerOptions),
    onStepAside,
    stepsAsideOnProof: true,
  });
  const { port } = daemon;
  const unproven = await fetch(`http://127.0.0.1:${port}/step-aside`, { method: 'POST' });
  expect([unproven.status, await unproven.json()]).toEqual([403, { error: 'proof_required' }]);
  expect(await takeOver(port)).toBe('daemon');
  expect(onStepAside).toHaveBeenCalledTimes(1);
  expect(await takeOver(port)).toBe('nobody');
});

it.skipIf(process.platform === 'win32')(
  'kills a daemon that has saved its process id but never answers',
  async () => {
    // This program ignores SIGTERM, so only SIGKILL can end it. It prints "up" after its handler
    // is set, and the test waits for that output.
    const script = join(userDataDir, 'daemon.mjs');
    writeFileSync(script, 'process.on("SIGTERM", () => {}); setInterval(() => {}, 1000); console.log("up")');
    const folders = ['--workspace', userDataDir, '--skills', userDataDir, `--user-data-dir=${userDataDir}`];
    const daemon = spawn(process.execPath, [script, ...folders], { stdio: ['ignore', 'pipe', 'inherit'] });
    const ended = once(daemon, 'exit');
    await once(daemon.stdout, 'data');
    writeFileSync(join(userDataDir, 'daemon.pid'), String(daemon.pid));
    const { server, port } = await listen(() => {});
    const { timeout } = AbortSignal;
    // Runs time 50 times faster: the daemon's limit of 10,000 ms passes in 200 ms, and the 5,000
    // ms for each signal in 100 ms.
    vi.spyOn(AbortSignal, 'timeout').mockImplementation((ms) => timeout(ms / 50));
    // Bound before the spy is installed, or the mock would call itself.
    const now = performance.now.bind(performance);
    vi.spyOn(performance, 'now').mockImplementation(() => now() * 50);
    expect(await takeOver(port)).toBe('daemon');
    expect(await ended).toEqual([null, 'SIGKILL']);
    server.close();
    server.closeAllConnections();

    const bystander = spawn(process.execPath, ['-e', 'setInterval(() => {}, 1000)'], { stdio: 'ignore' });
    writeFileSync(join(userDataDir, 'daemon.pid'), String(bystander.pid)); // the process id may have been reused
    expect(await takeOver(port)).toBe('nobody');
    // The exit by SIGINT shows that the takeover has not ended this process with a signal of its
    // own.
    bystander.kill('SIGINT');
    expect(await once(bystander, 'exit')).toEqual([null, 'SIGINT']);
  },
);
