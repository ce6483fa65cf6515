/** Looks for the rules of the game in "game-spec.json", whatever their names are. */
import { readFile } from 'node:fs/promises';

const LEFT_KEY = /left|왼|←|⬅|^(key)?a$/i;
const RIGHT_KEY = /right|오른|→|➡|^(key)?d$/i;
const BOTH_KEYS = /arrow ?keys|arrows\b|방향키|화살표|\ba\W+(or |또는 )?d\b/i;
const RESTART_KEY = /(^|[^a-z])r($|[^a-z])|^key ?r$/i;
const WINNING =
  /win(?!dow)|won|victor|goal|clear|(all|every).*brick|승리|이기|이겨|이긴|클리어|목표|(모두|다) 깨|(^|\D)45($|\D)/i;
const LIVES = /life|lives|heart|목숨|생명|하트|기회/i;
const POINTS = /point|scor|worth|점/i;
const THREE = /(^|[^\d.])3($|[^\d.])|three|세 ?개/i;
const TEN = /(^|[^\d.])10($|[^\d.])|\bten\b|열 ?점/i;

export const spec = {
  async controls(expect) {
    const rules = await readRules(expect);
    const isTold = (key) => rules.some(({ value, all }) => key.test(value) || key.test(all));
    expect(
      isTold(BOTH_KEYS) || (isTold(LEFT_KEY) && isTold(RIGHT_KEY)),
      'game-spec.json에 왼쪽으로 가는 키와 오른쪽으로 가는 키를 적어야 해요.',
      'game-spec.json needs the key for left and the key for right.',
    );
  },
  async lives(expect) {
    expect(
      saysNumber(await readRules(expect), LIVES, THREE),
      'game-spec.json에 목숨이 3개라고 적어야 해요.',
      'game-spec.json needs to say that there are 3 lives.',
    );
  },
  async points(expect) {
    expect(
      saysNumber(await readRules(expect), POINTS, TEN),
      'game-spec.json에 점수를 10점씩 얻는다고 적어야 해요.',
      'game-spec.json needs to say that points come in tens.',
    );
  },
  async win(expect) {
    const rules = await readRules(expect);
    expect(
      rules.some(({ all }) => WINNING.test(all)),
      'game-spec.json에 언제 이기는지 적어야 해요.',
      'game-spec.json needs to say when the game is won.',
    );
  },
  async restart(expect) {
    const rules = await readRules(expect);
    expect(
      rules.some(({ value }) => RESTART_KEY.test(value)),
      'game-spec.json에 다시 시작하는 키 R을 적어야 해요.',
      'game-spec.json needs R, the key that starts again.',
    );
  },
};

/** What "game-spec.json" holds. */
export async function readSpec(expect) {
  const text = await readFile(new URL('../game-spec.json', import.meta.url), 'utf8').catch(() => '');
  expect(text, 'game-spec.json이 아직 없어요.', 'There’s no game-spec.json yet.');
  try {
    return Object(JSON.parse(text));
  } catch {
    return expect(false, 'game-spec.json이 올바른 JSON이 아니에요.', 'game-spec.json isn’t valid JSON.');
  }
}

/** Every filled value, alone and together with the names that lead to it. */
async function readRules(expect) {
  return rulesIn(await readSpec(expect));
}

function rulesIn(value, names = '') {
  if (typeof value === 'object' && value) {
    return Object.entries(value).flatMap(([name, inner]) => rulesIn(inner, `${names} ${name}`));
  }
  const text = String(value ?? '').trim();
  const isFilled = /[^.…\s]/.test(text) && value !== false; // the example in game.js has dots
  return isFilled ? [{ value: text, all: `${names} ${text}` }] : [];
}

/** Where the rules name the thing with a number, it counts; else any number may be meant. */
function saysNumber(rules, thing, number) {
  const named = rules.filter(({ value, all }) => thing.test(all) && /[1-9]/.test(value));
  return (named.length > 0 ? named : rules).some(({ value }) => number.test(value));
}
