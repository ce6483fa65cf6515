/*
 * Runs two chance experiments on one page. Each press of the toss button throws a set of coins and
 * adds a mark to the tally column for that number of heads, until the again button clears it.
 * Below that, each draw button has its own line, where every draw leaves a dot at its share of
 * yellow marbles.
 */
import { both, make } from '../shared/lesson.js';

/**
 * The texts below say 12 in words of their own, so they must change together with this number.
 */
const COINS = 12;
const DRAWS = [4, 20, 100];
const HEADS = { ko: '앞', en: 'H' };
const TAILS = { ko: '뒤', en: 'T' };

const coins = document.getElementById('coins');
const heads = document.getElementById('heads');
const tally = document.getElementById('tally');

const randomBooleans = (count) => Array.from({ length: count }, () => Math.random() < 0.5);
const countOf = (results) => results.filter(Boolean).length;

let presses;
function startOver() {
  presses = 0;
  coins.replaceChildren();
  heads.replaceChildren(both({ ko: '아직 던지지 않았어요.', en: 'No toss yet.' }));
  // One column more than there are coins, because 0 heads is a result too. A column's position
  // equals its number of heads, and the toss handler relies on that to find it.
  tally.replaceChildren(
    ...Array.from({ length: COINS + 1 }, (_, count) =>
      make('div', { className: 'column' }, make('span', {}, count)),
    ),
  );
}

document.getElementById('toss').addEventListener('click', () => {
  const results = randomBooleans(COINS);
  const count = countOf(results);
  presses += 1;
  coins.replaceChildren(
    ...results.map((isHeads) =>
      make('span', { className: isHeads ? 'coin heads' : 'coin' }, both(isHeads ? HEADS : TAILS)),
    ),
  );
  heads.replaceChildren(
    both({ ko: `${presses}번째: 12번 중 앞면 ${count}번`, en: `Press ${presses}: ${count} heads out of 12` }),
  );
  tally.children[count].append(make('i'));
});
document.getElementById('again').addEventListener('click', startOver);
startOver();

document.getElementById('draws').append(
  ...DRAWS.map((marbles) => {
    const button = make(
      'button',
      { type: 'button' },
      both({ ko: `${marbles}개 뽑기`, en: `Draw ${marbles}` }),
    );
    const share = make('div', { className: 'share' });
    const result = make(
      'p',
      { ariaLive: 'polite' },
      both({ ko: '가운데 선이 반이에요.', en: 'The line in the middle is half.' }),
    );
    button.addEventListener('click', () => {
      const yellow = countOf(randomBooleans(marbles));
      const dot = make('i');
      // 11 yellow out of 20 puts the dot at 55%. Earlier dots stay, so repeated draws show how
      // widely the shares spread.
      dot.style.left = `${(yellow / marbles) * 100}%`;
      share.append(dot);
      result.replaceChildren(
        both({ ko: `${marbles}개 중 노란 구슬 ${yellow}개`, en: `${yellow} yellow out of ${marbles}` }),
      );
    });
    return make('div', { className: 'draw' }, button, share, result);
  }),
);
