/** What both arcade games are asked, and how a test plays them. */
import { readFile } from 'node:fs/promises';

const FRAME_SECONDS = 1 / 60;
const SEED = 7;

export const spec = {
  async controls(expect) {
    const { controls } = await readSpec(expect);
    expect(
      controls?.left && controls?.right,
      'game-spec.json의 controls에 left와 right를 움직일 키를 적어야 해요.',
      'controls in game-spec.json needs the keys for left and right.',
    );
  },
  async lives(expect) {
    const { lives } = await readSpec(expect);
    expect(
      lives === 3,
      'game-spec.json의 lives에 숫자 3을 적어야 해요.',
      'lives in game-spec.json needs to be the number 3.',
    );
  },
  async points(expect) {
    const { points } = await readSpec(expect);
    expect(
      points === 10,
      'game-spec.json의 points에 숫자 10을 적어야 해요.',
      'points in game-spec.json needs to be the number 10.',
    );
  },
  async win(expect) {
    const { win } = await readSpec(expect);
    expect(
      isFilled(win),
      'game-spec.json의 win에 언제 이기는지 적어야 해요.',
      'win in game-spec.json needs to say when the game is won.',
    );
  },
  async restart(expect) {
    const { restart } = await readSpec(expect);
    expect(
      isFilled(restart),
      'game-spec.json의 restart에 다시 시작하는 키를 적어야 해요.',
      'restart in game-spec.json needs the key that starts again.',
    );
  },
};

export const bughunt = {
  async 'restart begins anew'(expect) {
    const { restart } = await import('../src/restart.js');
    const { state: game, play } = await newGame();
    play(10); // the game may keep more than it began with
    const played = spoiled(game);
    const state = await withRandom(0.5, () => restart(played, SEED) ?? played);
    const { state: fresh } = await withRandom(0.5, newGame);
    for (const key of Object.keys({ ...fresh, ...state })) {
      expect(
        JSON.stringify(state[key]) === JSON.stringify(fresh[key]),
        `게임을 하다 다시 시작하면 ${key} 값이 처음과 달라요.`,
        `After playing and starting again, ${key} isn’t what it is in a new game.`,
      );
    }
  },
};

/** Tests the one feature that the student has chosen, by the names under which they can choose. */
export function chosenFeature(tests) {
  const names = Object.keys(tests).join(', ');
  return {
    async 'chosen feature works'(expect) {
      const { feature } = await readSpec(expect);
      const name = String(feature)
        .trim()
        .toLowerCase()
        .replaceAll(/[\s_]+/g, '-');
      const test = Object.hasOwn(tests, name) && tests[name];
      expect(
        test,
        `game-spec.json의 feature에 고른 기능의 이름을 적어야 해요: ${names}`,
        `feature in game-spec.json needs the name of the one you chose: ${names}`,
      );
      await test(expect);
    },
  };
}

/** A game to play by hand: `play` goes on for some seconds, or until `goesOn` says no, and gives whether it never did. */
export async function newGame() {
  const { createGame, step, ...sizes } = await import('../src/game.js');
  const state = createGame(SEED);
  function play(seconds, input = {}, beforeFrame = () => {}, goesOn = () => true) {
    for (let time = 0; time < seconds; time += FRAME_SECONDS) {
      beforeFrame(state);
      step(state, { left: false, right: false, ...input }, FRAME_SECONDS);
      if (!goesOn()) return false;
    }
    return true;
  }
  return { state, play, ...sizes };
}

/** Runs the task while the built-in random numbers are always this one. */
export async function withRandom(number, task) {
  const builtIn = Math.random;
  Math.random = () => number;
  try {
    return await task();
  } finally {
    Math.random = builtIn;
  }
}

async function readSpec(expect) {
  const text = await readFile(new URL('../game-spec.json', import.meta.url), 'utf8').catch(() => '');
  expect(text, 'game-spec.json이 아직 없어요.', 'There’s no game-spec.json yet.');
  try {
    return Object(JSON.parse(text));
  } catch {
    return expect(false, 'game-spec.json이 올바른 JSON이 아니에요.', 'game-spec.json isn’t valid JSON.');
  }
}

/** The state with every value changed, as a long game might leave it. */
function spoiled(value) {
  if (typeof value === 'boolean') return !value;
  if (typeof value === 'number') return value + 7;
  if (typeof value === 'string') return 'lost';
  if (Array.isArray(value)) return value.slice(1).map(spoiled);
  if (typeof value === 'object' && value) {
    return Object.fromEntries(Object.entries(value).map(([key, inner]) => [key, spoiled(inner)]));
  }
  return value;
}

function isFilled(value) {
  return JSON.stringify(value ?? '').replaceAll(/[^\p{L}\p{N}]/gu, '') !== '';
}
