/*
 * Lets the learner find a median by crossing out one waiting time at each end until one or two are
 * left. The choice of line sets waits and resets crossed, and draw derives everything on screen
 * from those two.
 */
import { chooseOne } from '../shared/choices.js';
import { both, make } from '../shared/lesson.js';

/**
 * The waits must be in ascending order, since nothing here sorts them.
 */
const LINES = [
  { name: { ko: '7일', en: '7 days' }, waits: [2, 3, 3, 4, 5, 6, 7] },
  { name: { ko: '8일', en: '8 days' }, waits: [2, 3, 3, 4, 5, 6, 7, 9] },
];

const crossOut = document.getElementById('cross-out');
let waits;
/** How many waiting times are crossed out at each end. */
let crossed;

function draw() {
  const left = waits.slice(crossed, waits.length - crossed);
  // Seven waits end with one left and eight with two, both after three presses. Disabling the
  // button then keeps crossed from going further.
  const isFound = left.length <= 2;
  document.getElementById('queue').replaceChildren(
    ...waits.map((minutes, place) => {
      const isLeft = place >= crossed && place < waits.length - crossed;
      return make('li', { className: !isLeft ? 'out' : isFound ? 'middle' : '' }, minutes);
    }),
  );
  crossOut.disabled = isFound;
  document.getElementById('middle').replaceChildren(isFound ? both(found(left)) : '');
}

function found([one, other]) {
  if (other === undefined) {
    return { ko: `하나가 남았어요. 중앙값은 ${one}분이에요.`, en: `One is left. The median is ${one} min.` };
  }
  // For the eight days, 4 and 5 are left, so the median is 4.5.
  const halfway = (one + other) / 2;
  return {
    ko: `둘이 남았어요. 둘의 한가운데인 ${halfway}분이 중앙값이에요.`,
    en: `Two are left. The median is halfway between them: ${halfway} min.`,
  };
}

crossOut.addEventListener('click', () => {
  crossed += 1;
  draw();
});
chooseOne(document.getElementById('days'), LINES, (line) => {
  waits = line.waits;
  crossed = 0;
  draw();
});
