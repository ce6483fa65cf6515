/*
 * Measures what it costs a process to push a project that holds a 1 GiB file: total time, extra
 * memory and event-loop delay. The script runs as two processes. The parent creates the project in
 * a temporary folder and pushes it, while a forked child answers the HTTP requests, which keeps
 * the server's memory and work out of the figures. The child's first message is its base URL, and
 * later ones are the bodies of PUT requests.
 */
import { fork } from 'node:child_process';
import { once } from 'node:events';
import { closeSync, ftruncateSync, mkdtempSync, openSync, rmSync, writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { text } from 'node:stream/consumers';
import { holdFolder } from '@zolt/runner-core/platform/folder-files';
import { createQarnApiClient } from '@zolt/sync-engine/platform/platform-client';
import { ZoltIgnorer } from '@zolt/sync-engine/project/ignorer';
import { SyncEngine } from '@zolt/sync-engine/sync-engine';
import { checkAim } from './lib/aim';

const VIDEO_BYTES = 1024 ** 3;
const MEMORY_INTERVAL_MS = 20;

if (process.argv[2] === 'serve') await servePlatform();
else await pushVideo();

async function pushVideo() {
  const workspaceRoot = mkdtempSync(join(tmpdir(), 'zolt-bench-video-'));
  const platform = fork(process.argv[1] ?? '', ['serve']);
  try {
    const [baseUrl] = await once(platform, 'message');
    const apiClient = createQarnApiClient({ baseUrl, token: 'token' });
    const engine = new SyncEngine({ workspaceRoot, apiClient, ignorer: new ZoltIgnorer(), holdFolder });
    const project = { id: 'film', slug: 'film', name: 'Film', template: 'dynamic', visibility: 'private' };
    const folder = await engine.createLocalProjectFromRemote({ ...project, createdAt: '', updatedAt: '' });
    const video = openSync(join(folder, 'a.mp4'), 'w');
    // Sets the size without writing the data; the file reads as zeros.
    ftruncateSync(video, VIDEO_BYTES);
    closeSync(video);
    writeFileSync(join(folder, 'b.txt'), 'a small file beside it');

    // The baseline comes after the project is set up, so the result shows only what the push adds.
    const idleBytes = process.memoryUsage.rss();
    let peakBytes = 0;
    const watching = setInterval(() => {
      peakBytes = Math.max(peakBytes, process.memoryUsage.rss());
    }, MEMORY_INTERVAL_MS);
    const delays = monitorEventLoopDelay({ resolution: 1 });
    delays.enable();
    const startedAt = performance.now();
    // Listens before the push starts, because `once` misses messages that arrived earlier. The URL
    // message has already been consumed, so the next one is a PUT body.
    const smallFile = once(platform, 'message').then(() => performance.now() - startedAt);
    await engine.push(project.id);
    delays.disable();
    clearInterval(watching);
    engine.detachAll();
    console.log(`a video of 1 GB sent in     ${((performance.now() - startedAt) / 1000).toFixed(1)} s`);
    console.log(`the small file beside it in ${(await smallFile).toFixed(0)} ms`);
    checkAim('memory it takes', (peakBytes - idleBytes) / 1024 ** 2, 200, ' MB');
    // The histogram counts in nanoseconds, so 1e6 converts to milliseconds.
    checkAim('main thread held', delays.max / 1e6, 100, ' ms');
  } finally {
    // The child's server would otherwise keep it running after the benchmark.
    platform.kill();
    rmSync(workspaceRoot, { recursive: true });
  }
}

/** Stands in for the platform: discards all uploads, and reports each complete file to the benchmark. */
async function servePlatform() {
  const server = createServer(async (request, response) => {
    if (request.method === 'PUT') process.send?.(await text(request));
    else for await (const _ of request);
    response.end(JSON.stringify({ files: [], storageObjectPath: 'key', file: { updatedAt: '' } }));
  });
  // Port 0 lets the system pick a free port, which is known only once the server is listening.
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  process.send?.(`http://127.0.0.1:${(server.address() as AddressInfo).port}`);
}
