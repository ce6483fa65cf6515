/*
 * Runs an exercise in which the student places cards, one at a time, on areas of a picture of
 * overlapping circles. Each area is a button built from PLACES, and a click compares it with the
 * area named by the current card. A wrong choice leaves the card and shows a hint, while a right
 * one numbers the area, explains why and moves on to the next card.
 */
import { both, make } from '../shared/lesson.js';

/** The areas where a card can go. Positions are in percent of the picture. */
const PLACES = [
  {
    id: 'ai',
    isLearned: false,
    left: 14,
    top: 50,
    name: { ko: 'AI 안, 머신러닝 밖', en: 'Inside AI, outside machine learning' },
  },
  {
    id: 'learning',
    isLearned: true,
    left: 37,
    top: 62,
    name: { ko: '머신러닝 안', en: 'Inside machine learning' },
  },
  {
    id: 'both',
    isLearned: true,
    left: 55.3,
    top: 62,
    name: { ko: '머신러닝과 데이터 과학이 겹친 곳', en: 'Where machine learning and data science overlap' },
  },
  {
    id: 'data',
    isLearned: false,
    left: 83,
    top: 62,
    name: { ko: '데이터 과학 안, AI 밖', en: 'Inside data science, outside AI' },
  },
];

/**
 * Each place must be the id of an entry in PLACES, because the hint looks that entry up and reads
 * from it. The four cards go to four different areas, so no number on a button gets overwritten.
 */
const CARDS = [
  {
    place: 'learning',
    text: {
      ko: '사진첩이 고양이 사진 수만 장을 보고, 고양이를 스스로 알아보게 됐어요.',
      en: 'A photo album has looked at thousands of cat pictures and now recognises cats by itself.',
    },
    why: {
      ko: '예시를 보고 규칙을 스스로 찾았어요.',
      en: 'It looked at examples and found the rules itself.',
    },
  },
  {
    place: 'ai',
    text: {
      ko: '게임의 괴물이 ‘다섯 칸 안에 들어오면 쫓아간다’는 규칙대로 움직여요. 규칙은 만든 사람이 적었어요.',
      en: 'A monster in a game follows the rule “chase anyone within five steps”. The makers wrote the rule.',
    },
    why: {
      ko: '생각하는 것처럼 보이는 AI예요. 하지만 규칙은 사람이 적었어요.',
      en: 'It’s AI: it acts as if it were thinking. But people wrote its rule.',
    },
  },
  {
    place: 'data',
    text: {
      ko: '급식 설문을 세어 보고 다음 달 간식을 정했어요.',
      en: 'The answers to a lunch survey were counted to choose next month’s snack.',
    },
    why: {
      ko: '데이터로 무언가를 정했어요. 세는 일에는 AI가 필요 없어요.',
      en: 'Data helped decide something. Counting doesn’t need AI.',
    },
  },
  {
    place: 'both',
    text: {
      ko: '지난 3년의 급식 기록을 컴퓨터에게 보여 주고, 다음 주에 밥이 얼마나 남을지 맞히게 했어요.',
      en: 'A computer was shown three years of school-lunch records and now predicts next week’s leftovers.',
    },
    why: {
      ko: '데이터로 답을 찾는 일에 머신러닝을 썼어요.',
      en: 'An answer from data, found with machine learning.',
    },
  },
];

const ALL_PLACED = {
  ko: '모두 놓았어요. 헷갈리면 하나만 물어봐요. 예시를 보고 규칙을 스스로 찾았나요?',
  en: 'All placed. If you’re ever unsure, ask one thing: did it look at examples and find the rules itself?',
};

const map = document.getElementById('map');
const placed = document.getElementById('placed');
/**
 * Index of the current card, and also how many are placed. When it reaches CARDS.length there's no
 * card left, so showCard falls back to the closing text and put ignores clicks.
 */
let at = 0;

function showCard() {
  document.getElementById('card').replaceChildren(both(CARDS[at]?.text ?? ALL_PLACED));
}

/** Hints after a wrong choice. They ask about the difference between the chosen area and the right one. */
const WHO_FOUND = { ko: '규칙을 누가 찾았나요?', en: 'Who found the rule?' };
const WHAT_FOR = {
  ko: '기록에서 답을 찾으려는 일인가요?',
  en: 'Is it about getting an answer from records?',
};

function put(button, { id, name, isLearned }) {
  const card = CARDS[at];
  if (!card) return;
  if (card.place !== id) {
    const right = PLACES.find((place) => place.id === card.place);
    // If both areas agree on isLearned, the difference must be the use of data. A “learning” card
    // put on “both” asks what the work is for, but an “ai” card put on “both” asks who found the
    // rule.
    const ask = right.isLearned === isLearned ? WHAT_FOR : WHO_FOUND;
    placed.replaceChildren(
      both({ ko: `‘${name.ko}’은 아니에요. ${ask.ko}`, en: `Not “${name.en}”. ${ask.en}` }),
    );
    return;
  }
  // Changes just the “?” at the end of the button, so the area's name in the span before it stays.
  button.lastChild.textContent = at + 1;
  button.setAttribute('aria-pressed', 'true');
  placed.replaceChildren(both(card.why));
  at += 1;
  showCard();
}

map.append(
  ...PLACES.map((place) => {
    const button = make(
      'button',
      { type: 'button' },
      make('span', { className: 'unseen' }, both(place.name)),
      '?',
    );
    button.style.left = `${place.left}%`;
    button.style.top = `${place.top}%`;
    button.addEventListener('click', () => put(button, place));
    return button;
  }),
);
showCard();
