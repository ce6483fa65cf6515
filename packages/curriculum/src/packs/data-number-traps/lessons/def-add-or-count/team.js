import { question } from '../shared/choices.js';
import { both, make } from '../shared/lesson.js';

const COLUMNS = [
  {
    name: { ko: '등번호', en: 'Shirt number' },
    values: [4, 11, 23, 7, 9],
    sum: { ko: '54. 이 팀에 54번은 없어요.', en: '54. Nobody on this team wears 54.' },
    kinds: {
      ko: '번호가 5가지예요. 선수마다 달라요.',
      en: '5 different numbers. Each player has their own.',
    },
  },
  {
    name: { ko: '넣은 골', en: 'Goals' },
    values: [2, 0, 3, 0, 1],
    sum: { ko: '6골. 팀이 넣은 골이에요.', en: '6 goals. That’s what the team scored.' },
    kinds: {
      ko: '0골 2명, 1골 1명, 2골 1명, 3골 1명.',
      en: 'No goal: 2 players. One, two and three goals: 1 player each.',
    },
  },
  {
    name: { ko: '조', en: 'Group' },
    values: [1, 2, 2, 3, 2],
    sum: { ko: '10조. 조는 3조까지밖에 없어요.', en: 'Group 10. There are only three groups.' },
    kinds: { ko: '1조 1명, 2조 3명, 3조 1명.', en: 'Group 1 has 1 player, group 2 has 3, group 3 has 1.' },
  },
  {
    name: { ko: '신발 치수 (mm)', en: 'Shoe size (mm)' },
    values: [240, 255, 250, 240, 245],
    sum: {
      ko: '1,230mm. 그렇게 긴 신발은 없어요.',
      en: '1,230 mm. There’s no shoe that long.',
    },
    kinds: {
      ko: '240 두 켤레, 나머지는 한 켤레씩 주문하면 돼요.',
      en: 'Order two pairs in 240 and one of each other size.',
    },
  },
];

const tried = new Set();

document.getElementById('team').append(
  ...COLUMNS.map((column) =>
    question(
      [make('b', {}, both(column.name)), `: ${column.values.join(', ')}`],
      [
        { name: { ko: '더하기', en: 'Add up' }, says: column.sum },
        { name: { ko: '종류 세기', en: 'Count kinds' }, says: column.kinds },
      ],
      () => {
        tried.add(column);
        document.getElementById('names').hidden = tried.size < COLUMNS.length;
      },
    ),
  ),
);

const first = document.querySelector('#first button');
first.addEventListener('click', () => {
  first.disabled = true;
  document.getElementById('team').hidden = false;
  document.querySelector('#team button').focus();
});
