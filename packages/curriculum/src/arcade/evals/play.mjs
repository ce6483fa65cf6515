/** Plays a game as a test wants it, without a screen. */
import './browser.mjs';

export const SEED = 7;

const FRAME_SECONDS = 1 / 60;
/** For a countdown before the game. */
const LONGEST_START_SECONDS = 5;
/** Keys for which a game may wait. */
const START_KEYS = { start: true, launch: true, serve: true, fire: true, space: true, enter: true };
const WON = /won|win|victor|clear|complete/i;
const LOST = /^(lost|lose|dead|died|fail|end|over)(?!.*(life|ball))|game.?(over|end)/i;
/** What the page calls when such a key is pressed. */
const BEGINS = /^(launch|start|begin|serve)/i;
/** Names such as `ballLaunched`; `multiBallLaunched`, `startScreen` and `levelReady` tell of something else. */
const IS_UNDER_WAY =
  /^(is|has|ball|game|round|level|stage|_)*(launch|start(?!ing|screen|menu)|running|playing|begun|serv)/i;
const IS_WAITING = /^(is|has|ball|game|_)*(a?wait|stuck|attach|held|hold|on(hold|paddle)|paus|ready)/i;

/**
 * A game that is under way. `parts` are the names that its state must have, and `look` gives what changes as soon as
 * it runs while the left key is held. `play` goes on for some seconds, until the game ends or until `goesOn` says no,
 * and gives whether it never did.
 */
export async function startGame(expect, parts, look) {
  const { createGame, step, ...others } = await import('../src/game.js');
  const state = createGame(SEED);
  for (const part of parts) {
    expect(
      state?.[part] !== undefined,
      `검사가 게임을 해 보려면 src/game.js에 state.${part}이(가) 있어야 해요. AI에게 이 이름을 그대로 써 달라고 해요.`,
      `To play your game, the checks need state.${part} in src/game.js. Ask the AI to keep that name.`,
    );
  }

  function play(seconds, input = {}, beforeFrame = () => {}, goesOn = () => true) {
    for (let time = 0; time < seconds && !endOf(state); time += FRAME_SECONDS) {
      beforeFrame(state);
      const before = Object.assign({}, ...(state.balls ?? []), state);
      step(state, { ...START_KEYS, left: false, right: false, ...input }, FRAME_SECONDS);
      if (!endOf(state)) wake(state, before);
      if (!goesOn()) return false;
    }
    return true;
  }

  const atFirst = look(state);
  for (const [name, begin] of Object.entries(others)) {
    if (typeof begin !== 'function' || !BEGINS.test(name)) continue;
    try {
      begin(state);
    } catch {
      // It begins something else, such as the music.
    }
  }
  play(LONGEST_START_SECONDS, { left: true }, undefined, () => look(state) === atFirst);
  return { state, play, ...others };
}

/** How the game has ended: "won", "lost", or not at all. */
export function endOf({ status }) {
  if (WON.test(status)) return 'won';
  return LOST.test(status) ? 'lost' : undefined;
}

/** The same thing elsewhere: it keeps all that the game has given it, its methods too. */
export function copyOf(thing, changes) {
  return Object.assign(Object.create(Object.getPrototypeOf(thing)), thing, changes);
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

/**
 * A start screen, or a ball on the paddle, may wait for a key that only the page knows. What the game has set in this
 * very frame is left to it: it may go on by itself in the next one.
 */
function wake(state, before) {
  if (state.status === before.status) state.status = 'playing';
  for (const part of [state, ...(state.balls ?? [])]) {
    for (const [name, value] of Object.entries(part)) {
      if (value !== before[name]) continue;
      if (value === false && IS_UNDER_WAY.test(name)) part[name] = true;
      if (value === true && IS_WAITING.test(name)) part[name] = false;
    }
  }
}
