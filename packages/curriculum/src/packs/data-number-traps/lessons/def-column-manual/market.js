import { chooseOne, question } from '../shared/choices.js';
import { both, make } from '../shared/lesson.js';

const THINGS = [
  { name: { ko: '인형', en: 'Teddy bear' }, number: 2, points: 5 },
  { name: { ko: '만화책', en: 'Comic' }, number: 9, points: 1 },
  { name: { ko: '열쇠고리', en: 'Key ring' }, number: 5, points: 3 },
];
const [BEAR, COMIC] = THINGS;

const NUMBER = [
  { name: { ko: '팔린 개수', en: 'how many were sold' }, best: COMIC },
  { name: { ko: '남은 개수', en: 'how many were left' }, best: BEAR },
];
const POINTS = [
  { name: { ko: '별점', en: 'stars' }, best: BEAR },
  { name: { ko: '흠집 점수', en: 'marks for scratches' }, best: COMIC },
];

const chosen = {};

function updateMachine(change) {
  Object.assign(chosen, change);
  const { popular, neat } = chosen;
  if (!popular || !neat) return;
  document.getElementById('machine').replaceChildren(
    both({
      ko: `제일 인기 있는 물건은 ${popular.name.ko}, 상태가 제일 좋은 물건은 ${neat.name.ko}.`,
      en: `Most popular: ${popular.name.en}. In the best shape: ${neat.name.en}.`,
    }),
  );
}

document
  .getElementById('things')
  .append(
    ...THINGS.map(({ name, number, points }) =>
      make('tr', {}, make('td', {}, both(name)), make('td', {}, number), make('td', {}, points)),
    ),
  );
chooseOne(document.getElementById('number'), NUMBER, ({ best }) => updateMachine({ popular: best }));
chooseOne(document.getElementById('points'), POINTS, ({ best }) => updateMachine({ neat: best }));

const open = document.getElementById('open');
open.addEventListener('click', () => {
  open.disabled = true;
  document.getElementById('guide').hidden = false;
});

const MINE = { ko: '내가 모았으니 1차 자료예요.', en: 'You collected it: that’s primary data.' };
const THEIRS = {
  ko: '남이 모은 것을 가져왔으니 2차 자료예요.',
  en: 'Somebody else collected it: that’s secondary data.',
};
const SOURCES = [
  {
    name: {
      ko: '교실 온도를 한 시간마다 재서 적었다',
      en: 'You measured the classroom’s temperature every hour',
    },
    kind: MINE,
  },
  {
    name: {
      ko: '날씨 사이트에서 기온표를 내려받았다',
      en: 'You downloaded temperatures from a weather site',
    },
    kind: THEIRS,
  },
  {
    name: {
      ko: '옆 반이 센 급식 줄 표를 빌렸다',
      en: 'You borrowed the lunch-queue count of the class next door',
    },
    kind: THEIRS,
  },
];

const LOOK_AGAIN = { ko: '처음에 누가 재거나 셌나요?', en: 'Who did the measuring or counting?' };

document.getElementById('sources').append(
  ...SOURCES.map(({ name, kind }) =>
    question(
      [both(name)],
      [
        { name: { ko: '내가', en: 'I did' }, says: kind === MINE ? MINE : LOOK_AGAIN },
        { name: { ko: '남이', en: 'Somebody else' }, says: kind === THEIRS ? THEIRS : LOOK_AGAIN },
      ],
    ),
  ),
);
