/** Looks whether R brings back what a new game begins with. */
import { existsSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { endOf, SEED, withRandom } from './play.mjs';

const PLAYED_SECONDS = 10;
const NEW_GAMES = 8;
/** `state = restart(state)` or `Object.assign(state, restart())`: otherwise nobody sees what it gives. */
const TAKES_RESULT = /([^=!<>]=|,)\s*restart\s*\(/;
/** Importing it is not enough. */
const USES_RESTART = /^(?!import).*restart/m;
const IS_ELSEWHERE = [
  '검사는 src/restart.js로 게임을 다시 시작해 봐요. AI에게 R을 누르면 하는 일을 그 파일에 넣으라고 해요.',
  'The checks start your game again with src/restart.js. Ask the AI to put what R does into that file.',
];

/** `parts` are the names in the state that belong to a new game, each with what a student calls it. */
export function restartTests(newGame, parts) {
  return {
    async 'restart begins anew'(expect) {
      const { createGame } = await import('../src/game.js');
      const file = new URL('../src/restart.js', import.meta.url);
      const { restart } = existsSync(file) ? await import(file) : {};
      expect(restart, ...IS_ELSEWHERE);
      const main = await readFile(new URL('../src/main.js', import.meta.url), 'utf8').catch(() => '');
      const { state: played, play } = await newGame(expect);
      play(PLAYED_SECONDS, { left: true });
      for (const name of Object.keys(parts)) played[name] = changed(played[name]);

      const result = restart(played, SEED);
      const state = (TAKES_RESULT.test(main) && result) || played;
      const newGames = [];
      for (let seed = 0; seed < NEW_GAMES; seed++) {
        newGames.push(await withRandom((seed + 0.5) / NEW_GAMES, () => createGame(seed)));
      }
      for (const [name, [ko, en]] of Object.entries(parts)) {
        const samples = newGames.map((game) => game[name]);
        const isReset = name === 'status' ? !endOf(state) : isAsNew(state[name], samples);
        expect(isReset || !main || USES_RESTART.test(main), ...IS_ELSEWHERE);
        expect(
          isReset,
          `R을 눌러 다시 시작해도 ${ko} 처음으로 돌아가지 않아요.`,
          `Starting again with R doesn’t reset ${en}.`,
        );
      }
    },
  };
}

/** Playing may not have changed it yet. What lies in lists, it has. */
function changed(value) {
  if (typeof value === 'number') return value + 7;
  if (typeof value === 'string') return 'lost';
  if (typeof value?.x === 'number') value.x += 7;
  return value;
}

/** Where new games differ from each other, by chance, anything is as good as new. */
function isAsNew(value, samples) {
  const [first] = samples;
  if (typeof first !== 'object' || !first) {
    return value === first || samples.some((sample) => sample !== first);
  }
  const names = new Set([value, ...samples].flatMap((part) => Object.keys(part ?? {})));
  return [...names].every((name) =>
    isAsNew(
      value?.[name],
      samples.map((sample) => sample?.[name]),
    ),
  );
}
