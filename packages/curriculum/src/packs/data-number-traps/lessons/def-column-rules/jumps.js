import { question } from '../shared/choices.js';
import { both, make } from '../shared/lesson.js';

const VALUES = [
  { ko: '52번', en: '52 jumps' },
  { ko: '48', en: '48' },
  { ko: '약 60번', en: 'about 60 jumps' },
  { ko: '', en: '' },
  { ko: '1,030번', en: '1,030 jumps' },
  { ko: '37번 (2번 걸림)', en: '37 jumps (tripped 2 times)' },
  { ko: '많이', en: 'lots' },
  { ko: '45번', en: '45 jumps' },
];

/** `isKept` looks only at the English value, because the Korean one has the same form. */
const PROMISES = [
  {
    name: { ko: '숫자로 시작한다', en: 'a value begins with a digit' },
    isKept: ({ en }) => /^\d/.test(en),
  },
  {
    name: { ko: '수는 하나만 적는다', en: 'a value has one number, no more' },
    isKept: ({ en }) => en.match(/\d[\d,]*/g)?.length === 1,
  },
  {
    name: { ko: '‘번’으로 끝난다', en: 'a value ends with “jumps”' },
    isKept: ({ en }) => en.endsWith('jumps'),
  },
];
const NEVER_EMPTY = { name: { ko: '비워 두지 않는다', en: 'no cell is left empty' } };

const TAGS = {
  fits: { ko: '맞음', en: 'fits' },
  breaks: { ko: '규칙 밖', en: 'breaks it' },
  undecided: { ko: '못 정함', en: 'undecided' },
};

const isOn = new Set();

function tagOf(value) {
  if (value.en === '') return isOn.has(NEVER_EMPTY) ? 'breaks' : 'undecided';
  if (isOn.size === 0) return 'undecided';
  return PROMISES.every((promise) => !isOn.has(promise) || promise.isKept(value)) ? 'fits' : 'breaks';
}

function draw() {
  const tags = VALUES.map(tagOf);
  document
    .getElementById('values')
    .replaceChildren(
      ...VALUES.map((value, index) =>
        make(
          'tr',
          {},
          make('td', {}, both(value)),
          make('td', { className: tags[index] }, both(TAGS[tags[index]])),
        ),
      ),
    );
  const count = (language) =>
    Object.entries(TAGS)
      .map(([id, name]) => `${name[language]} ${tags.filter((tag) => tag === id).length}`)
      .join(' · ');
  document.getElementById('tally').replaceChildren(both({ ko: count('ko'), en: count('en') }));
}

document.getElementById('promises').append(
  ...[...PROMISES, NEVER_EMPTY].map((promise) => {
    const input = make('input', { type: 'checkbox', role: 'switch' });
    input.addEventListener('change', () => {
      if (input.checked) isOn.add(promise);
      else isOn.delete(promise);
      draw();
    });
    return make('label', { className: 'switch' }, input, both(promise.name));
  }),
);
draw();

const WHY = {
  ko: '‘번’을 안 적었을 뿐, 48번 넘은 건 맞을 수 있어요. 그래서 지우지 않고 표시해요. 약속이 아무 말도 안 한 값은 ‘못 정함’이에요.',
  en: 'The word “jumps” is missing, but there may well have been 48. So you tag a value and don’t delete it. Where the promise says nothing, the tag is “undecided”.',
};
const LOOK = { ko: `‘48’을 봐요. ${WHY.ko}`, en: `Look at “48”. ${WHY.en}` };
const RIGHT = { ko: `‘48’처럼요. ${WHY.ko}`, en: `Take “48”. ${WHY.en}` };
document.getElementById('wrong').append(
  question(
    [],
    [
      { name: { ko: '틀렸어요', en: 'Yes' }, says: LOOK },
      { name: { ko: '아닐 수도 있어요', en: 'Not always' }, says: RIGHT },
    ],
  ),
);
