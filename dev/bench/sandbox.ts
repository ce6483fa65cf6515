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
/** Starting a process takes one machine twice as long as another, so the time is judged by the least that it can be. */
const MAX_TIMES_LEAST = 4;
const LEAST_CONFINED = 'exec bwrap --ro-bind / / --dev /dev --proc /proc --unshare-user --unshare-pid true';

process.chdir(homedir()); // where the desktop starts an app; the runtime looks at its files for each command
const project = mkdtempSync(join(tmpdir(), 'zolt-bench-'));
try {
  const session = await acquireSandboxSession(buildSandboxPolicy({ workspaceRoot: project }));
  if (!session.status.active) throw new Error(`No sandbox on this machine: ${session.status.detail}`);

  const bare: number[] = [];
  const leastConfined: number[] = [];
  const confined: number[] = [];
  for (let round = 0; round < ROUNDS; round++) {
    bare.push(await timeOf(async () => runLine('true')));
    leastConfined.push(await timeOf(async () => runLine(LEAST_CONFINED)));
    confined.push(
      await timeOf(async () => {
        runLine(await session.wrapCommand('true'));
        session.commandEnded();
      }),
    );
  }

  const least = median(leastConfined) - median(bare);
  const extra = median(confined) - median(bare);
  console.log(`bare command              ${median(bare).toFixed(1)} ms`);
  console.log(`more in bare namespaces   ${least.toFixed(1)} ms`);
  console.log(`more when confined        ${extra.toFixed(1)} ms`);
  checkAim('times the least', extra / least, MAX_TIMES_LEAST);
} finally {
  await SandboxManager.reset();
  rmSync(project, { recursive: true });
}

function runLine(line: string): void {
  const { status, stderr } = spawnSync(line, { shell: true, cwd: project, encoding: 'utf8' });
  if (status !== 0) throw new Error(`The command failed: ${stderr}`);
}

async function timeOf(task: () => Promise<void>): Promise<number> {
  const start = performance.now();
  await task();
  return performance.now() - start;
}
