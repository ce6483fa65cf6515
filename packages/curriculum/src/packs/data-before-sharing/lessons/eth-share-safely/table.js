import { chooseOne } from '../shared/choices.js';
import { both, make } from '../shared/lesson.js';

const POOLS = {
  big: { ko: '큰 풀', en: 'Big pool' },
  small: { ko: '작은 풀', en: 'Small pool' },
  diving: { ko: '다이빙 풀', en: 'Diving pool' },
};
const CAPS = {
  green: { ko: '초록', en: 'green' },
  blue: { ko: '파랑', en: 'blue' },
  black: { ko: '검정', en: 'black' },
};
const BANDS = [
  { until: '09:00', name: { ko: '아침 (6~9시)', en: 'morning (6 to 9)' } },
  { until: '17:00', name: { ko: '낮 (9~17시)', en: 'day (9 to 17)' } },
  { until: '22:00', name: { ko: '저녁 (17~22시)', en: 'evening (17 to 22)' } },
];
const bandOf = (time) => BANDS.find(({ until }) => time < until);

/** The person who wrote the post. The shared table has no column for the person. */
const PEBBLE = 'a';
const RECORDS = [
  ['big', '06:40 blue b', '07:15 black c', '07:22 blue b', '08:05 black d', '08:31 blue e'],
  ['big', '10:12 black f', '11:48 blue g', '14:20 black h', '15:03 blue i'],
  ['big', '17:41 black c', '18:02 blue j', '18:25 black k', '19:10 black c', '19:36 blue l', '20:08 black m'],
  ['small', '07:05 green a', '07:08 green a', '07:12 green a'],
  ['small', '13:30 blue n', '15:44 black o'],
  ['small', '17:20 blue p', '18:15 black q', '18:50 blue r'],
  ['diving', '18:33 black k'],
].flatMap(([pool, ...entries]) =>
  entries.map((entry) => {
    const [time, cap, person] = entry.split(' ');
    return { pool, time, cap, person };
  }),
);

const COLUMNS = {
  pool: { name: { ko: '풀', en: 'Pool' }, text: ({ pool }) => POOLS[pool] },
  time: {
    name: { ko: '시각', en: 'Time' },
    text: ({ time }) => (isOn.bands ? bandOf(time).name : { ko: time, en: time }),
  },
  cap: { name: { ko: '모자', en: 'Cap' }, text: ({ cap }) => CAPS[cap] },
};
const COUNT = { ko: '건수', en: 'Visits' };

const isOn = {};
let maskBelow = 0;

const verdict = document.getElementById('verdict');
const behind = document.getElementById('behind');

/** Groups the records that look the same in these columns. Each group is a line of the shared table. */
function lines(columns) {
  const byText = Object.groupBy(RECORDS, (record) => columns.map(({ text }) => text(record).en).join());
  return Object.values(byText).map((records) => ({
    records,
    isMasked: records.length < maskBelow,
    fitsPost:
      bandOf(records[0].time) === BANDS[0] &&
      (isOn.pool || records[0].pool === 'small') &&
      (isOn.cap || records[0].cap === 'green'),
  }));
}

function draw() {
  const columns = Object.entries(COLUMNS).flatMap(([id, column]) => (isOn[id] ? [] : [column]));
  const all = lines(columns);
  document
    .getElementById('shared')
    .replaceChildren(
      make(
        'table',
        {},
        make(
          'tr',
          {},
          ...[...columns.map(({ name }) => name), COUNT].map((name) => make('th', {}, both(name))),
        ),
        ...all.map((line) =>
          make(
            'tr',
            { className: line.fitsPost && !line.isMasked ? 'stands-out' : '' },
            ...columns.map(({ text }) => make('td', {}, both(text(line.records[0])))),
            make('td', {}, line.isMasked ? '*' : countButton(line.records)),
          ),
        ),
      ),
    );
  const visible = all.filter(({ isMasked }) => !isMasked);
  const isGrouped = visible.some(({ records }) => records.length > 1);
  behind.replaceChildren(both(isGrouped ? PRESS_A_COUNT : visible.length > 0 ? ALL_SINGLE : ALL_MASKED));
  tellWhetherFound(visible.filter(({ fitsPost }) => fitsPost));
  document.getElementById('visible').replaceChildren(
    both({
      ko: `숫자가 보이는 칸: ${all.length}개 중 ${visible.length}개`,
      en: `Counts you can read: ${visible.length} of ${all.length}`,
    }),
  );
}

function tellWhetherFound(fitting) {
  const people = new Set(fitting.flatMap(({ records }) => records.map(({ person }) => person)));
  const isFound = people.size === 1 && people.has(PEBBLE);
  verdict.className = isFound ? 'found' : 'hidden';
  verdict.replaceChildren(both(isFound ? FOUND : people.size > 0 ? MIXED : MASKED));
}

const PRESS_A_COUNT = {
  ko: '건수를 눌러 봐요. 사람도 정말 그만큼일까요?',
  en: 'Press a count. Is it really that many people?',
};
const ALL_SINGLE = {
  ko: '지금은 보이는 건수가 모두 1이에요. 시각을 묶으면 어떻게 될까요?',
  en: 'Every count you can read is 1. What happens when you group the times?',
};
const ALL_MASKED = {
  ko: '건수가 모두 가려졌어요. 이 표로 알 수 있는 게 남았을까요?',
  en: 'Every count is masked. Can this table still tell anyone anything?',
};

const FOUND = {
  ko: '찾을 수 있어요. 글에 맞는 줄에는 조약돌의 기록만 있어요.',
  en: 'Found. The rows that fit the post have only Pebble’s visits in them.',
};
const MIXED = {
  ko: '못 가려내요. 글에 맞는 줄에 다른 사람도 섞여 있어요.',
  en: 'Not found. The rows that fit the post have other people in them too.',
};
const MASKED = {
  ko: '안 보여요. 글에 맞는 칸이 모두 가려졌어요.',
  en: 'Hidden. Every count that fits the post is masked.',
};

function countButton(records) {
  const button = make('button', { type: 'button' }, records.length);
  button.addEventListener('click', () => {
    const people = new Set(records.map(({ person }) => person)).size;
    behind.replaceChildren(
      both({
        ko: `이 칸은 ${records.length}건이고, 사람은 ${people}명이에요.`,
        en: `This count is ${records.length}, and behind it ${people === 1 ? 'is 1 person' : `are ${people} people`}.`,
      }),
    );
  });
  return button;
}

function addSwitch(parent, id, name) {
  const input = make('input', { type: 'checkbox', role: 'switch' });
  input.addEventListener('change', () => {
    isOn[id] = input.checked;
    draw();
  });
  document.getElementById(parent).append(make('label', { className: 'switch' }, input, both(name)));
}

addSwitch('drop', 'cap', { ko: '모자 칸 빼기', en: 'Drop the cap column' });
addSwitch('drop', 'pool', { ko: '풀 칸 빼기', en: 'Drop the pool column' });
addSwitch('group', 'bands', { ko: '시각을 시간대로 묶기', en: 'Group times into bands' });
chooseOne(
  document.getElementById('mask'),
  [
    { below: 0, name: { ko: '안 가리기', en: 'Nothing' } },
    { below: 3, name: { ko: '3건보다 적으면', en: 'Below 3' } },
    { below: 5, name: { ko: '5건보다 적으면', en: 'Below 5' } },
  ],
  ({ below }) => {
    maskBelow = below;
    draw();
  },
);

/** Visits with numbers instead of names. The same person always has the same number. */
const MEMBERS = [
  [7, { ko: '월요일 아침', en: 'Monday morning' }, CAPS.green],
  [4, { ko: '월요일 저녁', en: 'Monday evening' }, CAPS.blue],
  [7, { ko: '수요일 아침', en: 'Wednesday morning' }, CAPS.green],
  [2, { ko: '목요일 낮', en: 'Thursday midday' }, CAPS.black],
  [7, { ko: '토요일 저녁', en: 'Saturday evening' }, CAPS.black],
];
const members = document.getElementById('members');
members.append(
  make(
    'tr',
    {},
    ...[{ ko: '이름', en: 'Name' }, { ko: '언제', en: 'When' }, COLUMNS.cap.name].map((name) =>
      make('th', {}, both(name)),
    ),
  ),
  ...MEMBERS.map(([number, when, cap]) =>
    make(
      'tr',
      {},
      make('td', {}, both({ ko: `${number}번`, en: `No. ${number}` })),
      make('td', {}, both(when)),
      make('td', {}, both(cap)),
    ),
  ),
);

const ANSWERS = {
  yes: { ko: '다시 볼까요?', en: 'Look again.' },
  no: { ko: '맞아요.', en: 'Right.' },
};
const WHY = {
  ko: '7번은 어느 줄에서나 같은 사람이에요. 글 하나로 한 줄만 알아내도 나머지 날이 따라와요. 이런 기록을 가명정보라고 해요.',
  en: 'No. 7 is the same person in every row. Recognise one row through a post, and the other days follow. Records like these are called pseudonymised.',
};
for (const button of document.querySelectorAll('[data-answers]')) {
  button.addEventListener('click', () => {
    const said = ANSWERS[button.dataset.answers];
    document
      .getElementById('answer')
      .replaceChildren(both({ ko: `${said.ko} ${WHY.ko}`, en: `${said.en} ${WHY.en}` }));
    for (const [index, [number]] of MEMBERS.entries()) {
      members.rows[index + 1].classList.toggle('stands-out', number === 7);
    }
  });
}
