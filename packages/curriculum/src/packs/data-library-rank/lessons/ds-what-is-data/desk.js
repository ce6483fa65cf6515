import { chooseOne } from '../shared/choices.js';
import { both, make } from '../shared/lesson.js';

const THINGS = [
  { ko: '농구공', en: 'Basketball' },
  { ko: '축구공', en: 'Football' },
  { ko: '줄넘기', en: 'Skipping rope' },
];
const GRADES = [
  { ko: '1학년', en: 'Year 1' },
  { ko: '2학년', en: 'Year 2' },
  { ko: '3학년', en: 'Year 3' },
];
const DAYS = [
  { ko: '월요일', en: 'Monday' },
  { ko: '화요일', en: 'Tuesday' },
  { ko: '수요일', en: 'Wednesday' },
];
/** The school year and day of each visit, chosen so that every table has something to count. */
const VISITS = [
  [1, 0],
  [1, 0],
  [2, 0],
  [0, 1],
  [1, 1],
  [2, 2],
  [2, 2],
];

/** What one row of the table can stand for. */
const ROWS = [
  { name: { ko: '물건', en: 'Thing' }, of: ({ thing }) => thing, all: THINGS },
  { name: { ko: '학년', en: 'Year' }, of: ({ grade }) => grade, all: GRADES },
  { name: { ko: '요일', en: 'Day' }, of: ({ day }) => day, all: DAYS },
];

const notes = document.getElementById('notes');
const written = [];
let row = ROWS[0];

function count(newest) {
  document.getElementById('row-name').replaceChildren(both(row.name));
  document.getElementById('table').replaceChildren(
    ...row.all.map((name) => {
      const times = written.filter((note) => row.of(note) === name).length;
      const className = newest && row.of(newest) === name ? 'new' : '';
      return make('tr', { className }, make('td', {}, both(name)), make('td', {}, times));
    }),
  );
}

function lend(thing) {
  const [grade, day] = VISITS[written.length % VISITS.length];
  const note = { thing, grade: GRADES[grade], day: DAYS[day] };
  written.push(note);
  notes.append(
    make('li', { className: 'new' }, both(note.day), ' · ', both(note.grade), ' · ', both(note.thing)),
  );
  notes.scrollTop = notes.scrollHeight;
  count(note);
}

document.getElementById('things').append(
  ...THINGS.map((thing) => {
    const button = make('button', { type: 'button' }, both(thing));
    button.addEventListener('click', () => lend(thing));
    return button;
  }),
);
chooseOne(document.getElementById('rows'), ROWS, (chosen) => {
  row = chosen;
  count();
});
