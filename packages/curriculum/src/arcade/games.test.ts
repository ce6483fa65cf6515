import { spawnSync } from 'node:child_process';
import { copyFileSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { cp } from 'node:fs/promises';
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
/** Complete and incomplete bodies of `restart()`. With `takesResult`, `main.js` replaces its state with the result. */
const RESTARTS: [isWhole: boolean, body: string, takesResult?: boolean][] = [
  [true, 'Object.assign(state, createGame(seed));'],
  [true, "Object.assign(state, createGame(Date.now()), { status: 'playing', best: state.score });"],
  [true, 'return createGame();', true],
  [false, 'return createGame();'],
  [false, 'const { score, ...game } = createGame(); Object.assign(state, game);'],
];
/** What students like to add to any game: a start screen, a countdown, sounds and a best score. */
const GAME_WITH_EXTRAS = `
import * as game from './plain-game.js';
export * from './plain-game.js';
const sounds = new (window.AudioContext || window.webkitAudioContext)();
export function createGame(seed) {
  const best = Number(localStorage.getItem('best')) || 0;
  return { ...game.createGame(seed), status: 'ready', countdown: 3, best };
}
export function step(state, input, seconds) {
  if (state.status === 'ready') return;
  state.countdown -= seconds;
  if (state.countdown > 0) return;
  game.step(state, input, seconds);
  const beep = sounds.createOscillator();
  beep.connect(sounds.destination);
  beep.start(sounds.currentTime);
}
`;
/**
 * A game that waits on a start screen, and again with every new ball on the paddle. Only the page handles the key press
 * that launches the ball, which never happens in tests. After a lost ball, the game adds the next one by itself.
 */
const WAITING_GAME = `
import * as game from './plain-game.js';
export * from './plain-game.js';
const WAITS = { roundStarted: false, levelStarted: false, stageStart: false, isPlaying: false, onHold: true };
const NEEDS = { levelReady: true, playerReady: true };
const newBalls = () => game.createGame().balls.map((ball) => ({ ...ball, onPaddle: true }));
export function createGame(seed) {
  return { ...game.createGame(seed), ...WAITS, ...NEEDS, startScreen: true, balls: newBalls(), gameStarted: true };
}
export function step(state, input, seconds) {
  if (state.startScreen) {
    state.startScreen = !input.start;
    return;
  }
  for (const ball of state.balls) if (ball.onPaddle) ball.y = game.PADDLE_Y - game.BALL_RADIUS;
  const isWaiting = Object.keys(WAITS).some((name) => state[name] === WAITS[name]) || state.balls[0]?.onPaddle;
  if (isWaiting || Object.keys(NEEDS).some((name) => !state[name])) return;
  if (!state.gameStarted) state.balls = newBalls();
  state.gameStarted = true;
  const { lives } = state;
  game.step(state, input, seconds);
  if (state.lives === lives || state.lives === 0) return;
  state.balls = [];
  state.gameStarted = false;
}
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

/** Copies the pack's starter into the project. Returns the code of the finished game. */
async function copyStarter(pack: string): Promise<string> {
  const folder = join(import.meta.dirname, '../packs', pack);
  await cp(join(folder, 'starter'), project, { recursive: true });
  await cp(join(import.meta.dirname, 'evals'), join(project, 'evals'), { recursive: true });
  copyFileSync(join(project, 'src/game.js'), join(project, 'src/starter-game.js'));
  return readFileSync(join(folder, 'reference/game.js'), 'utf8');
}

const restartWith = (body: string) =>
  `import { createGame } from './game.js';\nexport function restart(state, seed) { ${body} }`;
const write = (path: string, text: string) => writeFileSync(join(project, path), text);
const writeSpec = (spec: object) => write('game-spec.json', JSON.stringify(spec));

describe.each([
  ['neon-breakout', ['power-up', 'speed-ramp', 'multi-ball']],
  ['space-dodger', ['shield', 'speed-up', 'twin-meteors']],
])('%s', (pack, features) => {
  let finished = '';
  beforeEach(async () => {
    finished = await copyStarter(pack);
  });

  test('fails every suite on the starter, and explains each failure in both languages', () => {
    for (const suite of ['spec', 'core', 'bughunt', 'feature', 'release']) {
      const { status, records } = run(suite);
      expect([suite, status, records.length]).toEqual([suite, 1, 1]);
      for (const { ok, message } of JSON.parse(records[0] ?? '').suites[0].tests) {
        if (!ok) expect(message).toMatch(/^[^/]*[가-힣][^/]* \/ [^가-힣]+$/);
      }
    }
  });

  test('passes a finished game with each feature, and a game with extras such as a countdown and fast controls', () => {
    write('src/restart.js', restartWith('Object.assign(state, createGame(seed));'));
    for (const feature of features) {
      write('src/game.js', finished.replace("'none'", `'${feature}'`));
      writeSpec({ ...SPEC, feature: feature.replaceAll(/-(.)/g, (_, letter) => letter.toUpperCase()) });
      expect([feature, run('release').status]).toEqual([feature, 0]);
    }
    const game = readFileSync(join(project, 'src/game.js'), 'utf8');
    write('src/plain-game.js', game.replace(/_SPEED = \d+/, '_SPEED = 1440'));
    write('src/game.js', GAME_WITH_EXTRAS);
    expect(run('release').output).not.toContain('✗');
  });

  test('accepts a complete restart in several forms, and refuses an incomplete one', () => {
    write('src/game.js', finished);
    expect(run('bughunt').status, 'the problem that came with the game').toBe(1);
    const main = readFileSync(join(project, 'src/main.js'), 'utf8');
    for (const [isWhole, body, takesResult] of RESTARTS) {
      write('src/restart.js', restartWith(body));
      write('src/main.js', takesResult ? main.replace(') restart(', ') state = restart(') : main);
      expect([body, run('bughunt').status]).toEqual([body, isWhole ? 0 : 1]);
    }
    write('src/main.js', main.replace(/ restart\(.*\)/, ' Object.assign(state, createGame())'));
    expect(run('bughunt').output).toContain('put what R does into that file');
    rmSync(join(project, 'src/restart.js'));
    expect(run('bughunt').output).toContain('put what R does into that file');
  });

  test('reports a game that does not begin with 3 lives', () => {
    write(
      'src/starter-game.js',
      readFileSync(join(project, 'src/starter-game.js'), 'utf8').replace('lives: 3', 'lives: 5'),
    );
    write('src/game.js', finished);
    expect(run('core').output.match(/✗.*/g)).toEqual([expect.stringContaining('begin with 3 lives')]);
  });

  test('fails the feature suite if the game lacks the chosen feature', () => {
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
    expect(output).toMatch(/오류로 멈췄어요.*: oops \/ .* with an error.*: oops$/m);
    rmSync(join(project, 'src/game.js'));
    expect(run('core').output).toContain("Cannot find module 'src/game.js'");
  });
});

test('starts a game that waits for a key, and leaves alone the flags that the game needs or sets itself', async () => {
  write('src/plain-game.js', await copyStarter('neon-breakout'));
  write('src/game.js', WAITING_GAME);
  expect(run('core').output).not.toContain('✗');
});

test('reports meteors that are placed with Math.random()', async () => {
  write(
    'src/game.js',
    (await copyStarter('space-dodger')).replaceAll('nextRandom(state) * WIDTH', 'Math.random() * WIDTH'),
  );
  const { output } = run('core');
  expect(output).toContain('Math.random()');
});

test.each([
  ['', SPEC],
  ['', { 조작: '← → 또는 A D', 목숨: '3개', 점수: { 벽돌: 10 }, 승리: '벽돌을 모두 깨면', 다시: 'R' }],
  ['', ['Arrow keys or A/D', '3 lives', '10 points a brick', 'You win when all are gone', 'R restarts']],
  ['3 lives', { ...SPEC, lives: 5 }],
  ['in tens', { ...SPEC, points: 20, columns: 10 }],
  ['for left', { ...SPEC, controls: { right: 'd' } }],
  ['is won', { ...SPEC, win: '' }],
  ['is won', { ...SPEC, win: '...' }],
  ['needs R', { ...SPEC, restart: 'Space' }],
])('finds the rules under any names, and reports a missing one: "%s"', async (missing, spec) => {
  await copyStarter('neon-breakout');
  writeSpec(spec);
  const failures = run('spec').output.match(/✗.*/g);
  expect(failures).toEqual(missing ? [expect.stringContaining(missing)] : null);
});
