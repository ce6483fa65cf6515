import { chooseOne } from '../shared/choices.js';
import { both, make } from '../shared/lesson.js';

const HEAD = [
  { ko: '물건', en: 'Thing' },
  { ko: '빌려준 횟수', en: 'Times lent' },
  { ko: '붐빈 시간', en: 'Busiest time' },
];
const BASKETBALL = { ko: '농구공', en: 'Basketball' };
const FOOTBALL = { ko: '축구공', en: 'Football' };
const ROPE = { ko: '줄넘기', en: 'Skipping rope' };
const LUNCH = { ko: '점심시간', en: 'Lunch' };
const AFTER = { ko: '방과 후', en: 'After school' };

/** What the table looks like at each stop of its journey, and what happened to it there. */
const STOPS = [
  {
    name: { ko: '일이 일어나요', en: 'It happens' },
    rows: [
      [BASKETBALL, 14, LUNCH],
      [FOOTBALL, 9, AFTER],
      [ROPE, 6, LUNCH],
    ],
    what: { ko: '정말로 빌려준 횟수예요.', en: 'This is how often things were really lent.' },
  },
  {
    name: { ko: '적어요', en: 'Written down' },
    rows: [
      [BASKETBALL, 11, LUNCH],
      [FOOTBALL, 9, AFTER],
      [ROPE, 6, LUNCH],
    ],
    what: {
      ko: '점심시간에 너무 바빠서 농구공 세 번은 못 적었어요.',
      en: 'Lunch was too busy: three basketballs were never written down.',
    },
  },
  {
    name: { ko: '모아요', en: 'Gathered' },
    rows: [
      [BASKETBALL, 11, LUNCH],
      [FOOTBALL, 9, AFTER],
    ],
    what: {
      ko: '줄넘기 공책이 늦게 와서 빠졌어요.',
      en: 'The notebook for the skipping ropes came too late and was left out.',
    },
  },
  {
    name: { ko: '내놓아요', en: 'Published' },
    rows: [
      [BASKETBALL, 11],
      [FOOTBALL, 9],
    ],
    what: {
      ko: '횟수만 내놓기로 해서 붐빈 시간 칸은 뺐어요.',
      en: 'They chose to publish only the counts, so the column with the busiest time was left out.',
    },
  },
  {
    name: { ko: '정리해요', en: 'Tidied' },
    rows: [[{ ko: '공', en: 'Balls' }, 20]],
    what: {
      ko: '보기 쉽게 하려고 농구공과 축구공을 ‘공’ 한 줄로 합쳤어요.',
      en: 'To make it simpler, basketballs and footballs became one row.',
    },
  },
  {
    name: { ko: '내 폴더에 와요', en: 'In your folder' },
    rows: [[{ ko: '공', en: 'Balls' }, 20]],
    what: {
      ko: '내가 보는 것은 이 한 줄이에요. 앞에서 있었던 일은 누군가가 적어 두어야 알 수 있어요. 그래서 README를 읽어요.',
      en: 'All you see is this one row. You only know what happened on the way if somebody wrote it down. That’s what a README is for.',
    },
  },
];

const SOURCES = [
  {
    name: { ko: '기관이 모아서 낸 기록', en: 'Published by an organisation' },
    about: [
      { ko: '시에서 낸 버스 정류장 목록', en: 'The city’s list of bus stops' },
      { ko: '넓은 곳을 한꺼번에 볼 수 있어요.', en: 'It covers a lot at once.' },
      { ko: '무엇을 셀지 내가 정하지 못해요.', en: 'You had no say in what was counted.' },
    ],
  },
  {
    name: { ko: '기계가 남기는 기록', en: 'Left by machines' },
    about: [
      { ko: '교통카드를 찍은 시각', en: 'When bus cards were tapped' },
      { ko: '쉬지 않고, 잊지 않고 쌓여요.', en: 'It never rests and never forgets.' },
      { ko: '왜 그랬는지는 남지 않아요.', en: 'It doesn’t tell you why.' },
    ],
  },
  {
    name: { ko: '사람에게 묻기', en: 'Asking people' },
    about: [
      { ko: '급식 설문', en: 'A survey about school lunches' },
      { ko: '까닭과 마음을 들을 수 있어요.', en: 'You hear reasons and feelings.' },
      { ko: '대답하지 않은 사람은 보이지 않아요.', en: 'You don’t see the people who don’t answer.' },
    ],
  },
  {
    name: { ko: '직접 세기', en: 'Counting it yourself' },
    about: [
      { ko: '교문 앞을 10분 동안 지나간 자전거', en: 'Bikes passing the school gate in 10 minutes' },
      { ko: '알고 싶은 것만 딱 맞게 셀 수 있어요.', en: 'You count exactly what you want to know.' },
      { ko: '오래, 많이 세기는 힘들어요.', en: 'It’s hard to do for long, or to count a lot.' },
    ],
  },
];

const AGAIN = { ko: '처음부터 다시', en: 'Start again' };
const PASS = { ko: '다음 사람에게 넘기기', en: 'Pass it on' };

const stops = document.getElementById('stops');
const passButton = document.getElementById('pass');
let at = 0;

function show() {
  const { rows, what } = STOPS[at];
  const cells = (tag, values) => values.map((value) => make(tag, {}, value.ko ? both(value) : value));
  document
    .getElementById('passed')
    .replaceChildren(
      make('tr', {}, ...cells('th', HEAD.slice(0, rows[0].length))),
      ...rows.map((values) => make('tr', {}, ...cells('td', values))),
    );
  document.getElementById('what-happened').replaceChildren(both(what));
  passButton.replaceChildren(both(at === STOPS.length - 1 ? AGAIN : PASS));
  for (const [index, stop] of [...stops.children].entries()) {
    stop.ariaCurrent = index === at ? 'step' : null;
  }
}

stops.append(...STOPS.map(({ name }) => make('li', {}, both(name))));
passButton.addEventListener('click', () => {
  at = (at + 1) % STOPS.length;
  show();
});
show();

chooseOne(document.getElementById('sources'), SOURCES, ({ about }) => {
  for (const [index, place] of document.querySelectorAll('#source dd').entries()) {
    place.replaceChildren(both(about[index]));
  }
});
