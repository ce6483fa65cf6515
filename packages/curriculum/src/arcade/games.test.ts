import { spawnSync } from 'node:child_process';
import { copyFileSync, cpSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, describe, expect, test } from 'vitest';

const SPEC = {
  controls: { left: ['ArrowLeft', 'a'], right: ['ArrowRight', 'd'] },
  lives: 3,
  points: 10,
  win: 'every brick is gone',
  restart: 'r',
};
const FIXED_RESTART = `import { createGame } from './game.js';
export function restart(state, seed) { Object.assign(state, createGame(seed)); }
`;

let project = '';
beforeEach(() => {
  project = mkdtempSync(join(tmpdir(), 'zolt-game-'));
});
afterEach(() => rmSync(project, { recursive: true, force: true }));

function run(suite: string) {
  const { status, stdout } = spawnSync(process.execPath, ['evals/run.mjs', suite, '--json'], {
    cwd: project,
    encoding: 'utf8',
  });
  return { status, output: stdout, records: stdout.match(/^\{"harness":1,.*\}$/gm) ?? [] };
}

/** Puts the pack's starter into the project, and gives the finished game to try instead. */
function begin(pack: string): string {
  const folder = join(import.meta.dirname, '../packs', pack);
  cpSync(join(folder, 'starter'), project, { recursive: true });
  cpSync(join(import.meta.dirname, 'evals'), join(project, 'evals'), { recursive: true });
  copyFileSync(join(project, 'src/game.js'), join(project, 'src/starter-game.js'));
  return readFileSync(join(folder, 'reference/game.js'), 'utf8');
}

/** The statuses of some suites, in their order. */
const statuses = (...suites: string[]) => suites.map((suite) => run(suite).status);
const write = (path: string, text: string) => writeFileSync(join(project, path), text);
const writeSpec = (spec: object) => write('game-spec.json', JSON.stringify(spec));

describe.each([
  ['neon-breakout', ['power-up', 'speed-ramp', 'multi-ball']],
  ['space-dodger', ['shield', 'speed-up', 'twin-meteors']],
])('%s', (pack, features) => {
  let finished = '';
  beforeEach(() => {
    finished = begin(pack);
  });

  test('fails every suite at first, and says why in one record', () => {
    for (const suite of ['spec', 'core', 'bughunt', 'feature', 'release']) {
      const { status, records } = run(suite);
      expect([suite, status, records.length]).toEqual([suite, 1, 1]);
      for (const { ok, message } of JSON.parse(records[0] ?? '').suites[0].tests) {
        if (!ok) expect(message).toMatch(/^[^/]*[가-힣][^/]* \/ [^가-힣]+$/);
      }
    }
  });

  test('passes a finished game, with any of the features in place', () => {
    for (const feature of features) {
      write('src/game.js', finished.replace("'none'", `'${feature}'`));
      writeSpec({ ...SPEC, feature });
      expect([feature, ...statuses('spec', 'core', 'feature')]).toEqual([feature, 0, 0, 0]);
    }
    expect(statuses('bughunt', 'release'), 'the problem that came with the game is still there').toEqual([
      1, 1,
    ]);
    write('src/restart.js', FIXED_RESTART);
    expect(statuses('bughunt', 'release')).toEqual([0, 0]);
    write('src/game.js', finished.replace('if (state.status', 'state.pause ??= 1; if (state.status'));
    expect(statuses('bughunt'), 'a value that only playing brings outlives the restart').toEqual([1]);
  });

  test('does not take the word of a feature that is not there', () => {
    write('src/game.js', finished);
    for (const feature of [...features, 'constructor', undefined]) {
      writeSpec({ ...SPEC, feature });
      expect([feature, run('feature').status]).toEqual([feature, 1]);
    }
  });

  test('does not pass a game that ends the process or stops with an error', () => {
    for (const end of ['process.exit(0);', 'await new Promise(() => {});']) {
      write('src/game.js', `${finished}\n${end}`);
      const ended = run('core');
      expect([end, ended.status, ended.records]).toEqual([
        end,
        1,
        [expect.stringContaining('process.exit()')],
      ]);
    }
    write('src/game.js', finished.replace('if (state.status', "throw new Error('oops'); if (state.status"));
    const { status, output } = run('core');
    expect(status).toBe(1);
    expect(output).toContain('oops');
    rmSync(join(project, 'src/game.js'));
    expect(run('core').output).toContain("Cannot find module 'src/game.js'");
  });
});

test('finds out that the meteors come from numbers which cannot be had again', () => {
  write(
    'src/game.js',
    begin('space-dodger').replaceAll('nextRandom(state) * WIDTH', 'Math.random() * WIDTH'),
  );
  const { output } = run('core');
  expect(output).toContain('Math.random()');
});
