/*
 * Compares how many books five classes borrowed, in total, per student or per bookshelf, and lets
 * the student check one division by hand. Choosing a measure redraws the bars and counts changes
 * of the top class. The choices of class and divisor build the task separately, but both parts
 * round in the same way, so a right answer matches the bar.
 */
import { chooseOne } from '../shared/choices.js';
import { both, make } from '../shared/lesson.js';

const BAR_STEP_PX = 44;

const CLASSES = [
  { name: { ko: '1반', en: 'Class 1' }, books: 108, students: 30, shelves: 6 },
  { name: { ko: '2반', en: 'Class 2' }, books: 92, students: 20, shelves: 5 },
  { name: { ko: '3반', en: 'Class 3' }, books: 100, students: 28, shelves: 2 },
  { name: { ko: '4반', en: 'Class 4' }, books: 75, students: 25, shelves: 3 },
  { name: { ko: '5반', en: 'Class 5' }, books: 66, students: 24, shelves: 4 },
];
const PER_STUDENT = { name: { ko: '학생 한 명당', en: 'Per student' }, column: 'students' };
const PER_SHELF = { name: { ko: '책꽂이 하나당', en: 'Per bookshelf' }, column: 'shelves' };
const MEASURES = [{ name: { ko: '모두 더해서', en: 'In total' } }, PER_STUDENT, PER_SHELF];

const verdict = document.getElementById('verdict');
const result = document.getElementById('result');
let top;
/**
 * Starts at -1 because the first draw also sets a new top class, which brings the count to 0.
 */
let changes = -1;
let task = { of: CLASSES[0], by: PER_STUDENT };

/** Rounds to one decimal, half up. */
const rounded = (books, divisor) => (Math.round((books * 10) / divisor) / 10).toFixed(1);

const bars = CLASSES.map(({ name }) => {
  const bar = make('div', { className: 'bar' }, make('span', {}, both(name)), make('i'), make('span'));
  document.getElementById('bars').append(bar);
  return bar;
});

function draw({ column }) {
  // The total has no column, so the books are divided by 1. In total class 1 leads with 108, per
  // student class 2 with 92 ÷ 20 = 4.6, and per shelf class 3 with 100 ÷ 2 = 50.
  const value = (one) => one.books / (column ? one[column] : 1);
  const ranking = CLASSES.toSorted((one, other) => value(other) - value(one));
  for (const [index, one] of CLASSES.entries()) {
    const [, line, number] = bars[index].children;
    const place = ranking.indexOf(one);
    // The bars keep their order in the document and are just shifted, so index still finds the
    // right one. Third place is shifted by 88 px.
    bars[index].style.translate = `0 ${place * BAR_STEP_PX}px`;
    bars[index].classList.toggle('top', place === 0);
    line.style.width = `${(value(one) / value(ranking[0])) * 100}%`;
    number.textContent = column ? rounded(one.books, one[column]) : one.books;
  }
  // A measure that leaves the same class on top doesn't count as a change.
  if (ranking[0] === top) return;
  top = ranking[0];
  changes += 1;
  for (const count of document.querySelectorAll('.changes')) count.textContent = changes;
}

/**
 * Takes either a new class or a new divisor and keeps the other. The old answer and verdict are
 * cleared because they belong to the previous task.
 */
function set(change) {
  task = { ...task, ...change };
  document.getElementById('task').textContent = `${task.of.books} ÷ ${task.of[task.by.column]} =`;
  result.value = '';
  verdict.replaceChildren();
}

document
  .getElementById('record')
  .append(
    ...CLASSES.map(({ name, books, students, shelves }) =>
      make(
        'tr',
        {},
        make('td', {}, both(name)),
        ...[books, students, shelves].map((value) => make('td', {}, value)),
      ),
    ),
  );
chooseOne(document.getElementById('measures'), MEASURES, draw);
chooseOne(document.getElementById('classes'), CLASSES, (of) => set({ of }));
chooseOne(document.getElementById('divisors'), [PER_STUDENT, PER_SHELF], (by) => set({ by }));

document.getElementById('sum').addEventListener('submit', (event) => {
  event.preventDefault();
  const right = rounded(task.of.books, task.of[task.by.column]);
  const typed = result.value.trim().replace(',', '.');
  // An empty field is checked first because Number('') is 0. Comparing numbers instead of texts
  // accepts “3” for 3.0, and the replaced comma accepts “3,6”.
  verdict.replaceChildren(both(typed !== '' && Number(typed) === Number(right) ? same(task.by) : DIFFERENT));
});

const same = ({ name }) => ({
  ko: `맞아요. 위에서 ‘${name.ko}’을 눌러 봐요. 막대에도 같은 수가 나와요.`,
  en: `Right. Press “${name.en}” above: the bar shows the same number.`,
});
const DIFFERENT = {
  ko: '아직 달라요. 나누는 두 수를 다시 보고, 소수 둘째 자리가 5보다 작으면 버리고 5부터는 올려요.',
  en: 'Not the same yet. Look at the two numbers again. If the second decimal is 5 or more, round up; if it’s less, leave the first as it is.',
};
