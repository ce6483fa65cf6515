/*
 * Shows how mean, median and mode react when one waiting time, Friday's, is moved with an input.
 * Six waits are fixed and Friday's is added as the seventh; draw then places the dots and the
 * three marks on the line and refills the table. The elements on the line are made once and only
 * moved later. With Friday at 4 the mean and the median are both 4, but at 25 the mean is 7 and
 * the median is still 4.
 */
import { both, make } from '../shared/lesson.js';

const LONGEST_MIN = 30;
const DOT_STEP_PX = 14;
const OTHER_DAYS = [4, 3, 5, 3, 2, 7];
/**
 * of returns a list because there can be several modes. The median's index 3 is the middle of
 * exactly seven waits, so another number of days would need another index.
 */
const VALUES = [
  { name: { ko: '평균', en: 'Mean' }, of: (waits) => [sum(waits) / waits.length], how: shareOut },
  { name: { ko: '중앙값', en: 'Median' }, of: (waits) => [inOrder(waits)[3]], how: lineUp },
  { name: { ko: '최빈값', en: 'Mode' }, of: modes, how: countUp },
];

const friday = document.getElementById('friday');
const wait = document.getElementById('wait');
const line = document.getElementById('line');
const values = document.getElementById('values');

const sum = (waits) => waits.reduce((total, minutes) => total + minutes, 0);
const inOrder = (waits) => waits.toSorted((one, other) => one - other);
const inMinutes = (waits) => {
  const shown = waits.map((wait) => Math.round(wait * 10) / 10).join(', ');
  return { ko: `${shown}분`, en: `${shown} min` };
};

/**
 * Returns every value that ties for the highest count, in order and without repeats: with Friday
 * at 4, both 3 and 4 come up twice, so the result is [3, 4].
 */
function modes(waits) {
  const times = (minutes) => waits.filter((other) => other === minutes).length;
  const most = Math.max(...waits.map(times));
  return inOrder([...new Set(waits.filter((minutes) => times(minutes) === most))]);
}

function shareOut(waits) {
  const sums = `${waits.join(' + ')} = ${sum(waits)}`;
  return { ko: `${sums}, 7일로 나눠요`, en: `${sums}, divided by 7 days` };
}

function lineUp(waits) {
  // Leaves out index 3, the median itself, and lists the three waits on each side.
  const [before, after] = [inOrder(waits).slice(0, 3), inOrder(waits).slice(4)].map((days) =>
    days.join(', '),
  );
  return { ko: `앞에 ${before}, 뒤에 ${after}`, en: `${before} before it, ${after} after it` };
}

function countUp(waits) {
  // Tied modes have the same count, so counting the first one is enough.
  const times = waits.filter((minutes) => minutes === modes(waits)[0]).length;
  return { ko: `${times}번 나왔어요`, en: `came up ${times} times` };
}

const at = (minutes) => `${(minutes / LONGEST_MIN) * 100}%`;
/**
 * The 0 only adds a seventh dot for Friday; draw gives it its position.
 */
const dots = [...OTHER_DAYS, 0].map((_, day) =>
  make('i', { className: day === OTHER_DAYS.length ? 'dot friday' : 'dot' }),
);
const marks = VALUES.map(({ name }, row) => {
  const mark = make('span', { className: 'mark' }, both(name));
  mark.style.top = `${84 + row * 22}px`;
  return mark;
});
line.append(
  ...dots,
  ...[0, 10, 20, 30].map((minutes) => {
    const tick = make('span', { className: 'minute' }, minutes);
    tick.style.left = at(minutes);
    return tick;
  }),
  ...marks,
);

function draw() {
  const waits = [...OTHER_DAYS, friday.valueAsNumber];
  wait.replaceChildren(both(inMinutes([friday.valueAsNumber])));
  for (const [day, dot] of dots.entries()) {
    // Counts earlier days with the same wait, so equal dots stack instead of hiding each other:
    // the second 3 sits 14 px higher, at 28 px.
    const below = waits.slice(0, day).filter((minutes) => minutes === waits[day]).length;
    dot.style.left = at(waits[day]);
    dot.style.top = `${42 - below * DOT_STEP_PX}px`;
  }
  // A mark can stand in one place only, so with tied modes it goes to the smallest, while the
  // table lists them all.
  for (const [row, { of }] of VALUES.entries()) marks[row].style.left = at(of(waits)[0]);
  values.replaceChildren(
    ...VALUES.map(({ name, of, how }) =>
      make(
        'tr',
        {},
        make('th', {}, both(name)),
        make('td', {}, make('b', {}, both(inMinutes(of(waits))))),
        make('td', { className: 'muted' }, both(how(waits))),
      ),
    ),
  );
}
friday.addEventListener('input', draw);
draw();
