import { chooseOne } from '../shared/choices.js';
import { both, keepDrawn, language } from '../shared/lesson.js';

/** Maps the time when a student joins the queue to the waiting time in minutes. */
const WAITS = { '12:00': 7, '12:10': 18, '12:20': 15, '12:30': 11, '12:40': 6, '12:50': 4, '13:00': 2 };
const waits = Object.entries(WAITS);
const mean = waits.reduce((sum, [, minutes]) => sum + minutes, 0) / waits.length;

const STEP_PX = 50;
const FLOOR_PX = 200;
const x = (index) => 40 + index * STEP_PX;
const y = (minutes) => FLOOR_PX - minutes * 8.5;

const TEXTS = {
  ko: {
    title: '급식 줄에서 기다린 시간 (분)',
    axis: '줄을 선 시각',
    minutes: (count) => `${count}분`,
    mean: '평균',
  },
  en: {
    title: 'Wait in the lunch queue (minutes)',
    axis: 'When they joined the queue',
    minutes: (count) => `${count} min`,
    mean: 'on average',
  },
};

/** Returns a function that draws the chart. `marks` is the SVG code of the bars or the line. */
const chart = (marks) => (say) =>
  `
  <svg viewBox="0 0 380 245" role="img" aria-label="${say.title}">
    <text x="190" y="14">${say.title}</text>
    ${marks}
    ${waits
      .map(
        ([time, minutes], index) => `
          <text x="${x(index)}" y="${y(minutes) - 8}">${minutes}</text>
          <text x="${x(index)}" y="${FLOOR_PX + 18}" class="muted">${time}</text>`,
      )
      .join('')}
    <text x="190" y="${FLOOR_PX + 38}" class="muted">${say.axis}</text>
  </svg>`;

const BARS = {
  name: { ko: '막대', en: 'Bars' },
  draw: chart(
    waits
      .map(([, minutes], index) => {
        const top = y(minutes);
        return `<rect x="${x(index) - 16}" y="${top}" width="32" height="${FLOOR_PX - top}" rx="3" />`;
      })
      .join(''),
  ),
};
const LINE = {
  name: { ko: '선', en: 'Line' },
  draw: chart(
    `<polyline points="${waits.map(([, minutes], index) => `${x(index)},${y(minutes)}`).join(' ')}" />
    ${waits.map(([, minutes], index) => `<circle cx="${x(index)}" cy="${y(minutes)}" r="4" />`).join('')}`,
  ),
};
const RANKING = {
  name: { ko: '순위', en: 'Ranking' },
  draw: (say) => {
    const longest = waits.toSorted(([, one], [, other]) => other - one).slice(0, 3);
    const lines = longest.map(([time, minutes]) => `<li>${time} <b>${say.minutes(minutes)}</b></li>`);
    return `<p>${say.title}</p><ol>${lines.join('')}</ol>`;
  },
};
const NUMBER = {
  name: { ko: '숫자 하나', en: 'One number' },
  draw: (say) => `<p>${say.title}</p><div class="big">${say.minutes(mean)}</div><p>${say.mean}</p>`,
};

let shown;
function draw() {
  document.getElementById('picture').innerHTML = shown.draw(TEXTS[language()]);
}
chooseOne(document.getElementById('kinds'), [BARS, LINE, RANKING, NUMBER], (kind) => {
  shown = kind;
  draw();
});
keepDrawn(draw);

const QUESTIONS = [
  {
    question: {
      ko: '점심시간 동안 줄이 어떻게 변하나요?',
      en: 'How does the wait change over the lunch break?',
    },
    best: LINE,
    why: {
      ko: '선은 오르내리는 모습을 바로 보여 줘요.',
      en: 'A line shows at once how something rises and falls.',
    },
  },
  {
    question: {
      ko: '제일 오래 기다리는 시각 세 개만 알려 줘요.',
      en: 'Just tell me the three longest waits.',
    },
    best: RANKING,
    why: {
      ko: '몇 개만 알면 될 때는 순위가 빨라요.',
      en: 'When only the top few matter, a ranking is quickest.',
    },
  },
  {
    question: {
      ko: '12시 20분은 12시 40분의 몇 배쯤인가요?',
      en: 'About how many times as long is the wait at 12:20 as at 12:40?',
    },
    best: BARS,
    why: { ko: '막대는 길이로 크기를 비교하게 해 줘요.', en: 'Bars let you compare sizes by their length.' },
  },
  {
    question: {
      ko: '한마디로, 평균 몇 분을 기다리나요?',
      en: 'In short: how long do people wait on average?',
    },
    best: NUMBER,
    why: {
      ko: '숫자 하나면 돼요. 대신 언제 긴지는 사라져요.',
      en: 'One number will do. But it no longer says when the wait is long.',
    },
  },
];
const ALL_DONE = {
  ko: '데이터는 하나인데, 질문마다 맞는 그림이 달라요.',
  en: 'One set of data, and a different picture for each question.',
};
const LOOK_ON = {
  ko: '그걸로도 알 수 있을지 몰라요. 더 빨리 보이는 그림이 있나 바꿔 봐요.',
  en: 'You might get there with that one. Switch and see whether another is faster.',
};

const take = document.getElementById('take');
const reply = document.getElementById('reply');
let asked = 0;
function ask() {
  take.disabled = asked === QUESTIONS.length;
  document.getElementById('question').replaceChildren(both(QUESTIONS[asked]?.question ?? ALL_DONE));
}
ask();
take.addEventListener('click', () => {
  const { best, why } = QUESTIONS[asked];
  reply.replaceChildren(both(shown === best ? why : LOOK_ON));
  if (shown !== best) return;
  asked += 1;
  ask();
});
