/*
 * Draws a histogram of waiting times that grows as people leave the queue, and checks the
 * learner's answer for the range. The chosen queue, the box width and the number of people so far
 * are shared state, and draw rebuilds the picture from these three. Handlers therefore change the
 * state first and draw afterwards.
 */
import { chooseOne } from '../shared/choices.js';
import { both, make } from '../shared/lesson.js';

/**
 * The axis ends just before this minute, so a wait of 20 would not be drawn. It should divide
 * evenly by each width: 1, 2 and 5 give 20, 10 and 4 boxes.
 */
const LONGEST_MIN = 20;

/** Waiting times in minutes, in the order in which people left the queue. */
// biome-ignore format: ten people in each line
const QUEUES = [
  { name: { ko: '월요일', en: 'Monday' }, waits: [
    9, 7, 11, 8, 10, 5, 9, 13, 10, 6,
    8, 12, 9, 10, 7, 11, 9, 8, 14, 10,
    6, 9, 11, 8, 12, 10, 7, 9, 4, 10,
  ] },
  { name: { ko: '수요일', en: 'Wednesday' }, waits: [
    2, 4, 3, 1, 5, 3, 2, 7, 4, 3,
    2, 6, 3, 4, 9, 2, 5, 3, 1, 4,
    12, 2, 3, 6, 4, 8, 3, 5, 2, 18,
  ] },
  { name: { ko: '금요일', en: 'Friday' }, waits: [
    4, 15, 5, 3, 16, 4, 14, 6, 15, 5,
    13, 4, 17, 3, 15, 5, 14, 2, 16, 4,
    15, 6, 5, 14, 4, 16, 7, 13, 5, 15,
  ] },
];
const WIDTHS = [1, 2, 5].map((minutes) => ({
  name: { ko: `${minutes}분`, en: `${minutes} min` },
  minutes,
}));

const bars = document.getElementById('bars');
const last = document.getElementById('last');
const one = document.getElementById('one');
const all = document.getElementById('all');
const result = document.getElementById('result');
const verdict = document.getElementById('verdict');

let queue = QUEUES[0];
let width = WIDTHS[0];
let people = 0;

function draw() {
  const waits = queue.waits.slice(0, people);
  bars.replaceChildren(
    ...Array.from({ length: LONGEST_MIN / width.minutes }, (_, box) => {
      const from = box * width.minutes;
      // Keeps the person's index and not the wait, so that the newest square can be marked. A box
      // includes its lower end only: at width 5, a wait of 9 goes into the box from 5 and a wait
      // of 10 into the next.
      const inBox = waits.flatMap((wait, person) =>
        wait >= from && wait < from + width.minutes ? [person] : [],
      );
      const squares = inBox.map((person) => make('i', { className: person === people - 1 ? 'last' : '' }));
      // One-minute boxes are narrow, so only the even ones get a number.
      const label = width.minutes > 1 || from % 2 === 0 ? [make('span', {}, from)] : [];
      return make('div', { className: 'bar' }, ...squares, ...label);
    }),
  );
  const wait = waits.at(-1);
  last.replaceChildren(
    wait === undefined
      ? ''
      : both({ ko: `${people}번째 사람: ${wait}분`, en: `Person ${people}: ${wait} min` }),
  );
  // Both buttons stop at the end of the queue, which keeps people from counting past the last
  // wait.
  one.disabled = all.disabled = people === queue.waits.length;
}

function pile(count) {
  people = count;
  draw();
}
one.addEventListener('click', () => pile(people + 1));
all.addEventListener('click', () => pile(queue.waits.length));

// A new width keeps the people already piled up, so the same data can be compared in different
// boxes.
chooseOne(document.getElementById('widths'), WIDTHS, (chosen) => {
  width = chosen;
  draw();
});
// A new queue starts from nobody and clears the old answer, which belonged to another range.
chooseOne(document.getElementById('queues'), QUEUES, (chosen) => {
  queue = chosen;
  const [longest, shortest] = [Math.max(...queue.waits), Math.min(...queue.waits)];
  document
    .getElementById('task')
    .replaceChildren(
      both({ ko: `${longest}분 − ${shortest}분 =`, en: `${longest} min − ${shortest} min =` }),
    );
  result.value = '';
  verdict.replaceChildren();
  pile(0);
});

document.getElementById('range').addEventListener('submit', (event) => {
  event.preventDefault();
  // Monday's range is 14 − 4 = 10. An empty field parses to NaN, which equals nothing, so it gets
  // the "not yet" reply.
  const isRight = Number.parseInt(result.value, 10) === Math.max(...queue.waits) - Math.min(...queue.waits);
  verdict.replaceChildren(both(isRight ? RIGHT : DIFFERENT));
});
const RIGHT = {
  ko: '맞아요. 다른 요일도 골라서 어느 날이 더 넓게 퍼졌는지 봐요.',
  en: 'Right. Choose another day and see which one is spread out more.',
};
const DIFFERENT = {
  ko: '아직 달라요. 두 수를 다시 빼 봐요.',
  en: 'Not the same yet. Subtract the two numbers again.',
};
