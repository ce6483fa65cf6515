import { chooseOne } from '../shared/choices.js';
import { both, make } from '../shared/lesson.js';

const LONGEST_MIN = 30;
const DOT_STEP_PX = 14;
const OTHER_DAYS = [4, 3, 5, 3, 2, 7];
const LINES = [
  { name: { ko: '7일', en: '7 days' }, waits: [2, 3, 3, 4, 5, 6, 7] },
  { name: { ko: '8일', en: '8 days' }, waits: [2, 3, 3, 4, 5, 6, 7, 9] },
];
const VALUES = [
  { name: { ko: '평균', en: 'Mean' }, of: (waits) => [sum(waits) / waits.length], how: shareOut },
  { name: { ko: '중앙값', en: 'Median' }, of: (waits) => [inOrder(waits)[3]], how: lineUp },
  { name: { ko: '최빈값', en: 'Mode' }, of: modes, how: countUp },
];

const friday = document.getElementById('friday');
const wait = document.getElementById('wait');
const line = document.getElementById('line');
const values = document.getElementById('values');
const queue = document.getElementById('queue');
const crossOut = document.getElementById('cross-out');
const middle = document.getElementById('middle');

const sum = (waits) => waits.reduce((total, minutes) => total + minutes, 0);
const inOrder = (waits) => waits.toSorted((one, other) => one - other);
const minutes = (values) => {
  const shown = values.map((value) => Math.round(value * 10) / 10).join(', ');
  return { ko: `${shown}분`, en: `${shown} min` };
};

function modes(waits) {
  const times = (minutes) => waits.filter((other) => other === minutes).length;
  const most = Math.max(...waits.map(times));
  return inOrder([...new Set(waits.filter((minutes) => times(minutes) === most))]);
}

function shareOut(waits) {
  const sums = `${waits.join(' + ')} = ${sum(waits)}`;
  return { ko: `${sums}, 7일로 나눠요`, en: `${sums}, shared by 7 days` };
}

function lineUp(waits) {
  const [before, after] = [inOrder(waits).slice(0, 3), inOrder(waits).slice(4)].map((days) =>
    days.join(', '),
  );
  return { ko: `앞에 ${before}, 뒤에 ${after}`, en: `${before} before it, ${after} after it` };
}

function countUp(waits) {
  const times = waits.filter((minutes) => minutes === modes(waits)[0]).length;
  return { ko: `${times}번 나왔어요`, en: `came up ${times} times` };
}

const at = (minutes) => `${(minutes / LONGEST_MIN) * 100}%`;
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
  wait.replaceChildren(both(minutes([friday.valueAsNumber])));
  for (const [day, dot] of dots.entries()) {
    const below = waits.slice(0, day).filter((minutes) => minutes === waits[day]).length;
    dot.style.left = at(waits[day]);
    dot.style.top = `${42 - below * DOT_STEP_PX}px`;
  }
  for (const [row, { of }] of VALUES.entries()) marks[row].style.left = at(of(waits)[0]);
  values.replaceChildren(
    ...VALUES.map(({ name, of, how }) =>
      make(
        'tr',
        {},
        make('th', {}, both(name)),
        make('td', {}, make('b', {}, both(minutes(of(waits))))),
        make('td', { className: 'muted' }, both(how(waits))),
      ),
    ),
  );
}
friday.addEventListener('input', draw);
draw();

let waits;
let crossed;
function drawQueue() {
  const left = waits.slice(crossed, waits.length - crossed);
  const isFound = left.length <= 2;
  queue.replaceChildren(
    ...waits.map((minutes, place) => {
      const isOut = place < crossed || place >= waits.length - crossed;
      return make('li', { className: isOut ? 'out' : isFound ? 'middle' : '' }, minutes);
    }),
  );
  crossOut.disabled = isFound;
  const found = minutes([sum(left) / left.length]);
  const text =
    left.length === 1
      ? { ko: `하나가 남았어요. 중앙값은 ${found.ko}이에요.`, en: `One is left. The median is ${found.en}.` }
      : {
          ko: `둘이 남았어요. 둘의 한가운데인 ${found.ko}이 중앙값이에요.`,
          en: `Two are left. The median is halfway between them: ${found.en}.`,
        };
  middle.replaceChildren(isFound ? both(text) : '');
}
crossOut.addEventListener('click', () => {
  crossed += 1;
  drawQueue();
});
chooseOne(document.getElementById('days'), LINES, (line) => {
  waits = line.waits;
  crossed = 0;
  drawQueue();
});
