/*
 * Times the workspace search on 2,000 generated files with a single match, and compares it with
 * ripgrep on the same folder. `measure` serves both: it returns the median time and the longest
 * time for which the event loop was held up. The second figure matters for the search, which runs
 * in this process. Without ripgrep, the search's own figures are still printed, but the benchmark
 * fails.
 */
import { spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { monitorEventLoopDelay } from 'node:perf_hooks';
import { executeWorkspaceSearch } from '@zolt/agent-runtime/tools/portable/workspace-read-tools';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { checkAim } from './lib/aim';
import { median } from './lib/median';

const FOLDERS = 100;
const FILES_PER_FOLDER = 20;
const LINES_PER_FILE = 150;
const RUNS = 15;
const NEEDLE = 'needle in the hay';

installNodeRunnerPlatform();
const root = mkdtempSync(join(tmpdir(), 'zolt-search-'));
try {
  fillWorkspace();
  const own = await measure(async () => {
    // Checks the text of the result, so that a search that finds nothing, or more than the one
    // needle, is not timed as a success.
    const [result] = await executeWorkspaceSearch({ query: NEEDLE }, root);
    if (result?.type !== 'text' || !result.text.startsWith('1 match ')) throw new Error('The search failed.');
  });
  console.log(
    `workspace_search          ${own.medianMs.toFixed(1)} ms for ${FOLDERS * FILES_PER_FOLDER} files`,
  );
  checkAim('main thread held', own.longestHoldMs, 50, ' ms');

  // `spawnSync` does not throw if the program is not installed, but returns the problem as
  // `error`.
  const missing = spawnSync('rg', ['--version']).error;
  if (missing) {
    console.error('For the comparison install ripgrep: "apt install ripgrep", "brew install ripgrep" or');
    console.error('"winget install BurntSushi.ripgrep.MSVC".');
    process.exitCode = 1;
  } else {
    const other = await measure(async () => {
      // ripgrep also exits with a status other than 0 if it finds no match, so this run has to
      // find the needle too. `spawnSync` blocks this thread throughout, which is why
      // `longestHoldMs` is not used here.
      const { status } = spawnSync('rg', ['--fixed-strings', '--ignore-case', '--line-number', NEEDLE, root]);
      if (status !== 0) throw new Error('ripgrep failed.');
    });
    console.log(`ripgrep                   ${other.medianMs.toFixed(1)} ms`);
    checkAim('ours to ripgrep', own.medianMs / other.medianMs, 15);
  }
} finally {
  rmSync(root, { recursive: true });
}

function fillWorkspace() {
  for (let folder = 0; folder < FOLDERS; folder++) {
    mkdirSync(join(root, `part-${folder}`));
    for (let file = 0; file < FILES_PER_FOLDER; file++) {
      const lines = Array.from(
        { length: LINES_PER_FILE },
        (_, line) => `export const value${line} = compute(${folder}, ${file}, "line ${line}");`,
      );
      if (folder === FOLDERS - 1 && file === 0) lines.push(`// ${NEEDLE}`);
      writeFileSync(join(root, `part-${folder}`, `module-${file}.ts`), lines.join('\n'));
    }
  }
}

/** Measures `RUNS` runs, after one run to warm up. */
async function measure(work: () => Promise<void>): Promise<{ medianMs: number; longestHoldMs: number }> {
  // Comes before the monitor is enabled, so that one-time work affects neither the times nor the
  // longest hold.
  await work();
  const times: number[] = [];
  const delays = monitorEventLoopDelay({ resolution: 1 });
  delays.enable();
  for (let run = 0; run < RUNS; run++) {
    const startedAt = performance.now();
    await work();
    times.push(performance.now() - startedAt);
  }
  delays.disable();
  // The monitor counts in nanoseconds: a `max` of 50,000,000 is 50 ms, just within the limit for
  // the search.
  return { medianMs: median(times), longestHoldMs: delays.max / 1e6 };
}
