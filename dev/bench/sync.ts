/*
 * Compares a push in which nothing has changed with `git status` on the same 10,000 files. The
 * script plays two roles: started normally, it measures; started by itself with `serve`, it runs
 * the local platform and sends back the address and token. Before the timed runs, all files are
 * pushed once, staged in git and pushed again, so that both tools already know every file. The
 * timed runs then alternate between the two.
 */
import { fork, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { setTimeout as wait } from 'node:timers/promises';
import { SILENCE_LIMIT_MS } from '@zolt/agent-runtime/service-client';
import { fetchUnlessSilent } from '@zolt/agent-runtime/silent-line';
import { startLocalServices } from '@zolt/local-services/local-services';
import { holdFolder } from '@zolt/runner-core/platform/folder-files';
import { createQarnApiClient } from '@zolt/sync-engine/platform/platform-client';
import { ZoltIgnorer } from '@zolt/sync-engine/project/ignorer';
import { SyncEngine } from '@zolt/sync-engine/sync-engine';
import { checkAim } from './lib/aim';
import { median } from './lib/median';

const FOLDERS = 200;
const FILES_PER_FOLDER = 50;
const LINES_PER_FILE = 5;
const RUNS = 21;
/** Wait this long after changing files: the sync engine ignores modification times that are too recent. */
const FILE_TIMES_SETTLE_MS = 2500;

// Only the forked process gets this argument.
if (process.argv[2] === 'serve') {
  const { webUrl, token } = await startLocalServices();
  // `process.send` exists only in a process that was forked with a message channel. The open
  // services then keep this process running until it is killed.
  process.send?.({ baseUrl: webUrl, token });
} else {
  await compareWithGit();
}

async function compareWithGit() {
  const workspaceRoot = mkdtempSync(join(tmpdir(), 'zolt-bench-sync-'));
  // A separate process, so that the platform's work does not count as the engine's.
  const platform = fork(process.argv[1] ?? '', ['serve']);
  try {
    // The first message arrives when the services are ready, so nothing is sent to the platform
    // before that.
    const [connection] = await once(platform, 'message');
    const fetchImpl = fetchUnlessSilent(SILENCE_LIMIT_MS);
    const apiClient = createQarnApiClient({ ...connection, fetchImpl });
    const project = await apiClient.createProject({ name: 'Game', slug: 'game', template: 'dynamic' });
    const engine = new SyncEngine({ workspaceRoot, apiClient, ignorer: new ZoltIgnorer(), holdFolder });
    const folder = await engine.createLocalProjectFromRemote(project);
    // Fills the folder after the engine has created it, so that all files are new to the first
    // push.
    fill(folder);
    console.log(`Pushing ${FOLDERS * FILES_PER_FOLDER} new files`);
    await engine.push(project.id);
    git(folder, 'init', '--quiet');
    // Staging is enough: without it, git would see only untracked folders and have no file to
    // compare with its index.
    git(folder, 'add', '.');
    await wait(FILE_TIMES_SETTLE_MS);
    // By now the modification times are old enough for the engine to use. This untimed push does
    // the work that is due once after the wait, so that it does not fall into the first timed run.
    await engine.push(project.id);

    const pushMs: number[] = [];
    const statusMs: number[] = [];
    const holdsMs: number[] = [];
    for (let run = 0; run < RUNS; run++) {
      // Alternates between the engine and git, so that other load on the machine affects both.
      const delays = monitorEventLoopDelay({ resolution: 1 }); // one for all runs would include git's time
      delays.enable();
      pushMs.push(await timed(() => engine.push(project.id)));
      delays.disable();
      // The monitor counts in nanoseconds, so 50,000,000 becomes 50 ms.
      holdsMs.push(delays.max / 1e6);
      statusMs.push(await timed(() => git(folder, 'status', '--porcelain')));
    }
    engine.detachAll();
    console.log(`push with nothing changed ${median(pushMs).toFixed(1)} ms`);
    console.log(`git status                ${median(statusMs).toFixed(1)} ms`);
    // Uses a ratio because both tools depend on the speed of the same disk and processor. At 20 ms
    // for `git status`, a push may take 120 ms.
    checkAim('ours to git status', median(pushMs) / median(statusMs), 6);
    // Takes the worst of all runs, because even one long hold would be felt.
    checkAim('main thread held', Math.max(...holdsMs), 50, ' ms');
  } finally {
    // The forked process would otherwise go on serving, and its message channel would keep this
    // process alive too.
    platform.kill();
    rmSync(workspaceRoot, { recursive: true });
  }
}

function fill(folder: string) {
  for (let index = 0; index < FOLDERS; index++) {
    mkdirSync(join(folder, `part-${index}`));
    for (let file = 0; file < FILES_PER_FOLDER; file++) {
      // The folder and file numbers make the content of each file unique, so that no two files are
      // equal.
      const line = `export const value = compute(${index}, ${file}, "some text of a line");\n`;
      writeFileSync(join(folder, `part-${index}`, `module-${file}.ts`), line.repeat(LINES_PER_FILE));
    }
  }
}

function git(folder: string, ...args: string[]) {
  const { status, error } = spawnSync('git', args, { cwd: folder });
  // If git could not be started, `status` is `null` and `error` says why. If git ran and failed,
  // there is no `error`, so one is made from the subcommand.
  if (status !== 0) throw error ?? new Error(`git ${args[0]} failed.`);
}

async function timed(work: () => unknown): Promise<number> {
  const startedAt = performance.now();
  // Also takes work that returns no promise, such as the call of `git`, which has finished by the
  // time `await` sees its result.
  await work();
  return performance.now() - startedAt;
}
