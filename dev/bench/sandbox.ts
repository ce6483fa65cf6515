/*
 * Measures how much the sandbox adds to the time of a command. Each round runs `true` bare, in a
 * minimal `bwrap` sandbox and through a sandbox session. The bare median is subtracted from the
 * other two, and the aim limits the ratio of what remains. One session serves all rounds, so
 * acquiring it is not part of the figures.
 */
import { spawnSync } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { join } from 'node:path';
import { SandboxManager } from '@anthropic-ai/sandbox-runtime';
import { buildSandboxPolicy } from '@zolt/sandbox/policy';
import { acquireSandboxSession } from '@zolt/sandbox/session';
import { checkAim } from './lib/aim';
import { median } from './lib/median';

const ROUNDS = 40;
/** The limit is relative to a minimal sandbox, because machines differ in how fast they start a process. */
const MAX_RATIO_TO_MINIMUM = 4;
/**
 * `exec` replaces the shell with `bwrap`, so that no shell stays behind to wait for it.
 */
const MINIMAL_SANDBOX = 'exec bwrap --ro-bind / / --dev /dev --proc /proc --unshare-user --unshare-pid true';

// The sandbox runtime checks files of the working directory for each command. Desktops start apps in the home folder.
process.chdir(homedir());
const project = mkdtempSync(join(tmpdir(), 'zolt-bench-'));
try {
  const session = await acquireSandboxSession(buildSandboxPolicy({ workspaceRoot: project }));
  // Without an active sandbox, the comparison would say nothing about confinement.
  if (!session.status.active) throw new Error(`No sandbox on this machine: ${session.status.detail}`);

  const bare: number[] = [];
  const minimal: number[] = [];
  const sandboxed: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    bare.push(await timeOf(async () => runLine('true')));
    minimal.push(await timeOf(async () => runLine(MINIMAL_SANDBOX)));
    sandboxed.push(
      await timeOf(async () => {
        // Wrapping the command is timed too, since it is part of the price of each confined
        // command.
        runLine(await session.wrapCommand('true'));
        session.commandEnded();
      }),
    );
  }

  // With medians of 2 ms bare, 6 ms minimal and 14 ms confined, `least` is 4 and `extra` is 12.
  // The ratio of 3 meets the aim.
  const least = median(minimal) - median(bare);
  const extra = median(sandboxed) - median(bare);
  console.log(`bare command              ${median(bare).toFixed(1)} ms`);
  console.log(`more in bare namespaces   ${least.toFixed(1)} ms`);
  console.log(`more when confined        ${extra.toFixed(1)} ms`);
  checkAim('times the least', extra / least, MAX_RATIO_TO_MINIMUM);
} finally {
  // Runs after a failed round too, so that neither the sandbox runtime's state nor the folder is
  // left behind.
  await SandboxManager.reset();
  rmSync(project, { recursive: true });
}

function runLine(line: string): void {
  const { status, stderr } = spawnSync(line, { shell: true, cwd: project, encoding: 'utf8' });
  // The status is `null` if a signal ended the command, which counts as a failure as well.
  if (status !== 0) throw new Error(`The command failed: ${stderr}`);
}

async function timeOf(task: () => Promise<void>): Promise<number> {
  const start = performance.now();
  await task();
  return performance.now() - start;
}
