import { chooseOne } from '../shared/choices.js';
import { both, make } from '../shared/lesson.js';

const ROW_PX = 44;

const STATES = {
  wobbly: { ko: '흔들려요', en: 'wobbly' },
  sharp: { ko: '뾰족해요', en: 'sharp' },
  squeaky: { ko: '삐걱거려요', en: 'squeaky' },
};

const RIDES = [
  { name: { ko: '그네', en: 'Swing' }, children: 90, days: 3, state: 'wobbly' },
  { name: { ko: '미끄럼틀', en: 'Slide' }, children: 120, days: 8, state: 'sharp' },
  { name: { ko: '시소', en: 'Seesaw' }, children: 60, days: 15, state: 'squeaky' },
  { name: { ko: '정글짐', en: 'Climbing frame' }, children: 75, days: 5, state: 'wobbly' },
  { name: { ko: '뺑뺑이', en: 'Roundabout' }, children: 30, days: 21, state: 'sharp' },
];
const SEESAW = RIDES[2];

const ORDERS = [
  { name: { ko: '많이 타는 것', en: 'Most used' }, weight: ({ children }) => children },
  { name: { ko: '오래 기다린 것', en: 'Longest wait' }, weight: ({ days }) => days },
  {
    name: { ko: '위험한 것', en: 'Dangerous' },
    weight: (ride) => (isDangerous(ride) ? 1_000 : 0) + ride.children,
  },
];

const counted = new Set();
const countsAsDanger = { wobbly: true };
const isDangerous = ({ state }) => countsAsDanger[state] === true;
let order = ORDERS[0];

const HEADINGS = [
  { ko: '이름', en: 'Ride' },
  { ko: '하루에 타는 아이', en: 'Kids a day' },
  { ko: '기다린 날', en: 'Days waiting' },
  { ko: '상태', en: 'State' },
];
document
  .getElementById('reports')
  .append(
    make('tr', {}, ...HEADINGS.map((heading) => make('th', {}, both(heading)))),
    ...RIDES.map(({ name, children, days, state }) =>
      make(
        'tr',
        {},
        make('td', {}, both(name)),
        make('td', {}, children),
        make('td', {}, days),
        make('td', {}, both(STATES[state])),
      ),
    ),
  );

const cards = RIDES.map(({ name }) => make('div', { className: 'ride' }, both(name)));
document.getElementById('answer').append(...cards);

function answer() {
  const ranking = RIDES.toSorted((one, other) => order.weight(other) - order.weight(one));
  for (const [index, ride] of RIDES.entries()) {
    cards[index].style.translate = `0 ${ranking.indexOf(ride) * ROW_PX}px`;
    cards[index].classList.toggle('dangerous', isDangerous(ride));
  }
  counted.add(ranking.map((ride) => `${ride.name.en} ${isDangerous(ride)}`).join());
  for (const count of document.querySelectorAll('.answers')) count.textContent = counted.size;

  const closed = RIDES.filter(isDangerous);
  const isDone = ranking[0] === SEESAW && closed.length === 1 && closed[0] === SEESAW;
  document.getElementById('verdict').replaceChildren(both(isDone ? DONE : NOT_YET));
}

const DONE = {
  ko: '됐어요. 신고는 하나도 안 바꾸고 규칙만 바꿨어요.',
  en: 'That’s it. You didn’t change a single report, only the rule.',
};
const NOT_YET = { ko: '아직 달라요.', en: 'Not there yet.' };

for (const [state, name] of Object.entries(STATES)) {
  const input = make('input', { type: 'checkbox', role: 'switch', checked: countsAsDanger[state] === true });
  input.addEventListener('change', () => {
    countsAsDanger[state] = input.checked;
    answer();
  });
  document.getElementById('dangers').append(make('label', { className: 'switch' }, input, both(name)));
}
chooseOne(document.getElementById('orders'), ORDERS, (chosen) => {
  order = chosen;
  answer();
});
