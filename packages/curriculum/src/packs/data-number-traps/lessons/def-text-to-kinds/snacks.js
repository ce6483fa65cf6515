import { chooseOne } from '../shared/choices.js';
import { both, keepDrawn, language, make } from '../shared/lesson.js';

const SNACKS = [
  { ko: '초코우유', en: 'chocolate milk' },
  { ko: '우유식빵', en: 'milk bread' },
  { ko: '치즈 과자', en: 'cheese crackers' },
  { ko: '우유 뺀 코코아', en: 'cocoa without milk' },
  { ko: '쌀과자', en: 'rice cake' },
  { ko: '', en: '' },
  { ko: '우유갑 모양 지우개', en: 'eraser shaped like a milk carton' },
  { ko: '요구르트 젤리', en: 'yoghurt jelly' },
  { ko: '바나나', en: 'banana' },
];

const KINDS = {
  yes: { name: { ko: '있음', en: 'yes' }, digit: '1' },
  no: { name: { ko: '없음', en: 'no' }, digit: '0' },
  undecided: { name: { ko: '못 정함', en: 'undecided' }, digit: '?' },
};

const wanted = document.getElementById('wanted');
const unwanted = document.getElementById('unwanted');
const digits = document.getElementById('digits');
let emptyCountsAs = 'undecided';

/** Returns the first word in the input box that the text contains. */
function findWord(text, { value }) {
  const words = value.split(',').map((word) => word.trim().toLowerCase());
  return words.find((word) => word !== '' && text.includes(word));
}

function judge(text) {
  if (text === '') return { kind: emptyCountsAs };
  const no = findWord(text, unwanted);
  if (no) return { kind: 'no', word: no };
  const yes = findWord(text, wanted);
  return yes ? { kind: 'yes', word: yes } : { kind: 'no' };
}

function draw() {
  const rows = SNACKS.map((snack) => ({ snack, ...judge(snack[language()]) }));
  document
    .getElementById('snacks')
    .replaceChildren(
      ...rows.map(({ snack, kind, word = '' }) =>
        make(
          'tr',
          {},
          make('td', {}, both(snack)),
          make('td', {}, digits.checked ? KINDS[kind].digit : both(KINDS[kind].name)),
          make('td', {}, word),
        ),
      ),
    );
  document.getElementById('bars').replaceChildren(
    ...Object.entries(KINDS).map(([id, { name }]) => {
      const count = rows.filter(({ kind }) => kind === id).length;
      const line = make('i');
      line.style.width = `${(count / SNACKS.length) * 100}%`;
      return make('div', { className: 'bar' }, make('span', {}, both(name)), line, count);
    }),
  );
}

chooseOne(
  document.getElementById('empty'),
  ['undecided', 'no', 'yes'].map((id) => ({ id, name: KINDS[id].name })),
  ({ id }) => {
    emptyCountsAs = id;
    draw();
  },
);
for (const input of [wanted, unwanted, digits]) input.addEventListener('input', draw);
keepDrawn(draw);
