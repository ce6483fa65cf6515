import { both, make } from '../shared/lesson.js';

const WORDS = {
  mon: { ko: '월', en: 'Mon' },
  tue: { ko: '화', en: 'Tue' },
  wed: { ko: '수', en: 'Wed' },
  thu: { ko: '목', en: 'Thu' },
  fri: { ko: '금', en: 'Fri' },
  morning: { ko: '아침', en: 'morning' },
  noon: { ko: '낮', en: 'midday' },
  evening: { ko: '저녁', en: 'evening' },
  red: { ko: '빨강', en: 'red' },
  blue: { ko: '파랑', en: 'blue' },
  black: { ko: '검정', en: 'black' },
};

const ENTRIES = [
  ['mon', 'morning', 'blue', 12],
  ['mon', 'morning', 'red', 31],
  ['mon', 'morning', 'black', 7],
  ['mon', 'noon', 'red', 18],
  ['mon', 'evening', 'blue', 25],
  ['tue', 'morning', 'black', 7],
  ['tue', 'evening', 'red', 31],
  ['tue', 'evening', 'black', 40],
  ['wed', 'morning', 'red', 18],
  ['wed', 'noon', 'blue', 12],
  ['wed', 'evening', 'black', 25],
  ['thu', 'morning', 'blue', 40],
  ['thu', 'noon', 'red', 31],
  ['fri', 'morning', 'red', 18],
  ['fri', 'morning', 'black', 7],
  ['fri', 'evening', 'blue', 12],
];

/** What the post reveals: a column of the table, and the value in it. */
const CLUES = [
  { column: 2, value: 'red', name: { ko: '빨간 모자를 썼다', en: 'Wore a red cap' } },
  { column: 1, value: 'morning', name: { ko: '아침에 왔다', en: 'Came in the morning' } },
  { column: 0, value: 'mon', name: { ko: '월요일이었다', en: 'It was a Monday' } },
];
const LOCKER = 3;

const left = document.getElementById('left');
const others = document.getElementById('others');

const rows = ENTRIES.map((entry, index) =>
  make(
    'tr',
    {},
    make('td', {}, `P${String(index + 1).padStart(2, '0')}`),
    ...entry.map((value) => make('td', {}, WORDS[value] ? both(WORDS[value]) : value)),
  ),
);
document.getElementById('entries').append(...rows);

const inputs = CLUES.map(({ name }) => {
  const input = make('input', { type: 'checkbox', role: 'switch' });
  input.addEventListener('change', narrow);
  document.getElementById('clues').append(make('label', { className: 'switch' }, input, both(name)));
  return input;
});

function matching() {
  const clues = CLUES.filter((_, index) => inputs[index].checked);
  return ENTRIES.filter((entry) => clues.every(({ column, value }) => entry[column] === value));
}

function narrow() {
  const found = matching();
  for (const [index, row] of rows.entries()) {
    row.className = found.includes(ENTRIES[index]) ? '' : 'out';
  }
  left.replaceChildren(
    both({
      ko: `남은 줄: ${found.length}`,
      en: `${found.length} ${found.length === 1 ? 'row' : 'rows'} left`,
    }),
  );
  others.hidden = found.length > 1;
}

others.addEventListener('click', () => {
  const [found] = matching();
  for (const [index, row] of rows.entries()) {
    if (ENTRIES[index][LOCKER] === found[LOCKER]) row.className = 'same';
  }
});

narrow();
