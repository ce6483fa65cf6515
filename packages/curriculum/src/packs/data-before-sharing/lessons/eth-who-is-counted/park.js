import { chooseOne } from '../shared/choices.js';
import { both, make } from '../shared/lesson.js';

const VILLAGES = {
  river: { ko: '강가 마을', en: 'Riverside' },
  hill: { ko: '언덕 마을', en: 'Hilltop' },
  market: { ko: '시장 마을', en: 'Marketplace' },
};

const WAYS = [
  {
    id: 'app',
    name: { ko: '앱으로 산 입장권', en: 'Tickets bought in the app' },
    why: { ko: '앱이 없어요', en: 'has no app' },
  },
  {
    id: 'car',
    name: { ko: '주차장 기록', en: 'Cars in the car park' },
    why: { ko: '걸어서 왔어요', en: 'came on foot' },
  },
  {
    id: 'locker',
    name: { ko: '빌린 사물함', en: 'Lockers in use' },
    why: { ko: '짐이 없어요', en: 'has no bag' },
  },
];

/** Four from each village, so that only the way of counting decides which village comes last. */
const PEOPLE = [
  ['river', { ko: '중학생', en: 'Teenager' }, 'app'],
  ['river', { ko: '아빠와 아기', en: 'Dad with baby' }, 'app car locker'],
  ['river', { ko: '대학생', en: 'Student' }, 'app car'],
  ['river', { ko: '엄마와 쌍둥이', en: 'Mum with twins' }, 'app car'],
  ['hill', { ko: '할머니', en: 'Grandma' }, 'locker'],
  ['hill', { ko: '초등학생', en: 'Schoolkid' }, 'locker'],
  ['hill', { ko: '할아버지', en: 'Grandpa' }, 'car locker'],
  ['hill', { ko: '이모와 조카', en: 'Aunt with nephew' }, 'app car locker'],
  ['market', { ko: '가게 사장님', en: 'Shopkeeper' }, 'app'],
  ['market', { ko: '고등학생', en: 'High schooler' }, 'app'],
  ['market', { ko: '유치원생과 형', en: 'Little one with brother' }, 'locker'],
  ['market', { ko: '관광객', en: 'Tourist' }, 'app locker'],
].map(([village, who, ways]) => ({ village, who, ways: ways.split(' ') }));

const people = document.getElementById('people');
const record = document.getElementById('record');

function count(way) {
  const counted = PEOPLE.filter(({ ways }) => ways.includes(way.id));
  const totals = Object.entries(VILLAGES).map(([id, name]) => ({
    name,
    total: counted.filter(({ village }) => village === id).length,
  }));
  const last = totals.toSorted((one, other) => one.total - other.total)[0].name;

  document.getElementById('news').replaceChildren(
    both({
      ko: `물놀이터 소식: ${last.ko} 사람들이 물놀이터에 제일 적게 와요.`,
      en: `Splash park news: people from ${last.en} come here least.`,
    }),
  );
  record.replaceChildren(
    ...totals.flatMap(({ name, total }) => {
      const bar = make('i');
      bar.style.width = `${(total / 4) * 100}%`;
      return [make('span', {}, both(name)), bar, make('b', {}, total)];
    }),
  );
  people.replaceChildren(
    ...PEOPLE.map(({ village, who, ways }) =>
      make(
        'div',
        { className: ways.includes(way.id) ? 'person' : 'person missing' },
        make('b', {}, both(who)),
        make('div', {}, both(VILLAGES[village])),
        make('div', { className: 'why' }, both(way.why)),
      ),
    ),
  );
}

chooseOne(document.getElementById('ways'), WAYS, count);

document.getElementById('look').addEventListener('click', (event) => {
  event.currentTarget.setAttribute('aria-pressed', String(people.classList.toggle('shows-missing')));
});
