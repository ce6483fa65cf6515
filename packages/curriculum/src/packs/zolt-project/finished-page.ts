import { readFileSync } from 'node:fs';
import { join } from 'node:path';

type Language = 'ko' | 'en';

const DATA = readFileSync(
  join(import.meta.dirname, 'starter/data/samples/seoul-public-sports-facilities-2024.csv'),
  'utf8',
);
const ROWS = DATA.trimEnd()
  .split('\n')
  .map((line) => line.split(','));
const [HEAD = [], ...PLACES] = ROWS;

/** Returns how many places for this sport each district has, in descending order. */
function countsOf(sport: string): [district: string, places: number][] {
  const counts = new Map<string, number>();
  for (const [, district = '', name] of PLACES) {
    counts.set(district, (counts.get(district) ?? 0) + (name === sport ? 1 : 0));
  }
  return [...counts].sort(([, one], [, other]) => other - one);
}
const GYMS = countsOf('체육관');

/** For tests: returns the files of a project that has passed the first `missions` missions. */
export function folderAfter(missions: number, language: Language): Record<string, string> {
  const say = (ko: string, en: string) => (language === 'ko' ? ko : en);
  const files: Record<string, string> = {};
  for (const [mission, file, ko, en] of ANSWERS) {
    if (mission <= missions) files[file] = `${files[file] ?? ''}${say(ko, en)}\n`;
  }
  const quote = (file: string) => `<blockquote>${files[file]?.replaceAll('\n', '<br>')}</blockquote>`;
  /** Returns a line of an answer, without the label before the colon. */
  const line = (file: string, index: number) => files[file]?.split('\n')[index]?.replace(/^[^:]*: /, '');

  // In page order.
  const pieces: [mission: number, html: () => string][] = [
    [9, () => `<header><h1>${line('about.md', 0)}</h1><p>${line('about.md', 1)}</p></header>`],
    [10, () => `<section id="why"><h2>${line('launch.md', 0)}</h2></section>`],
    [8, () => tool(say)],
    [
      9,
      () => `<section id="limits"><h2>${say('참고용 도구예요', 'This is a reference tool')}</h2>
<p>${line('about.md', 2)}</p><p>${line('about.md', 3)}</p></section>`,
    ],
    [
      8,
      () =>
        `<section id="source"><p>${say(
          '연습용으로 지어낸 데이터. 원래 데이터: 서울특별시, 서울 열린데이터광장, 공공체육시설, 2024년 말',
          'Made-up practice data, standing in for: Seoul Metropolitan Government, Seoul Open Data Plaza, public sports facilities, end of 2024',
        )}</p></section>`,
    ],
    [
      1,
      () => `<section id="first-draft">
${missions >= 9 ? `<p>${say('확인하기 전에 AI가 만든 첫 화면', 'the first screen the AI made before anything was checked')}</p>` : ''}
<h2>${say('비 오는 날에도 운동해요', 'Sport on rainy days')}</h2>
<p>${say('우리 구는 서울에서 실내 운동할 곳이 가장 부족해요. 학생의 73%가 비 오는 날 운동을 쉬어요.', 'Our district has the fewest indoor places in Seoul. On rainy days 73% of students skip sport.')}</p>
<button type="button">${say('가까운 체육관 찾기', 'Find a gym nearby')}</button></section>`,
    ],
    [
      2,
      () =>
        `<section id="question"><h2>${say('아직 확인하지 않았어요', 'Not checked yet')}</h2>${quote('question.md')}</section>`,
    ],
    [
      3,
      () => `<section id="ai-card"><h2>${say('AI 카드', 'AI card')}</h2><dl>
<dt>${say('역할', 'Role')}</dt><dd>${line('solution.md', 2)}</dd>
<dt>${say('규칙', 'Rule')}</dt><dd>${line('solution.md', 3)}</dd>
<dt>${say('알려 주는 결과', 'Output')}</dt><dd>${line('solution.md', 4)}</dd></dl>
${missions >= 7 ? `<div id="revised"><h3>${say('데이터를 보고 바뀐 것', 'Changed by the data')}</h3>${line('solution.md', 12)}</div>` : ''}</section>`,
    ],
    [
      4,
      () => `<section id="dry-run"><h2>${say('시험 가동', 'Dry run')}</h2>
<article><b>강서구</b><p>${say('규칙: 가까운 곳부터', 'Rule: nearest first')}</p></article>
<article><b>${say('정할 수 없음', "can't decide")}</b><p>${say('규칙: 두 곳이 똑같이 가까워요', 'Rule: both are equally near')}</p></article></section>`,
    ],
    [
      5,
      () => `<section id="data"><h2>${say('데이터', 'Data')}</h2>
<p>${say(`709줄, 빈 값 ${BLANKS}개`, `709 rows, ${BLANKS} missing values`)}</p>
<table>${ROWS.slice(0, 21)
        .map((row) => `<tr>${row.map((value) => `<td>${value}</td>`).join('')}</tr>`)
        .join('')}</table></section>`,
    ],
    [6, () => `<section id="chart"><h2>${say('그래프', 'Charts')}</h2>${chart(say)}</section>`],
    [
      12,
      () =>
        `<section id="summary"><h2>${say('돌아보기', 'Looking back')}</h2>${quote('summary.md')}</section>`,
    ],
  ];
  const body = pieces.flatMap(([mission, html]) => (mission <= missions ? [html()] : []));
  return {
    ...files,
    ...(missions >= 5 ? { 'data/dataset.csv': DATA } : {}),
    'index.html':
      missions === 0
        ? readFileSync(join(import.meta.dirname, 'starter/index.html'), 'utf8')
        : `<!doctype html>\n<meta charset="utf-8">\n<title>${say('비 오는 날', 'Rainy days')}</title>\n${body.join('\n')}\n`,
  };
}

const BLANKS = PLACES.flat().filter((value) => value === '').length;

type Say = (ko: string, en: string) => string;

const tool = (
  say: Say,
) => `<section id="tool"><h2>${say('우리 구에는 몇 곳?', 'How many in my district?')}</h2>
<label>${HEAD[1]} <select>${GYMS.map(([district, gyms]) => `<option value="${gyms}">${district}</option>`).join('')}</select></label>
<output></output>
<script>
const select = document.querySelector('select');
const show = () => { document.querySelector('output').value = ${say("'체육관 ' + select.value + '곳'", "select.value + ' gyms'")}; };
select.onchange = show;
show();
</script></section>`;

const chart = (say: Say) => `<svg viewBox="0 0 300 ${GYMS.length * 20 + 20}">
<title>${say('구마다 체육관이 몇 곳인지', 'Gyms in each district')}</title>
${GYMS.map(([district, gyms], index) => `<rect x="100" y="${index * 20}" width="${gyms * 20}" height="16"/><text y="${index * 20 + 13}">${district} ${gyms}</text>`).join('\n')}
</svg>`;

/** Example answers. If missions share a file, the later answer comes below the earlier one. */
const ANSWERS: [mission: number, file: string, ko: string, en: string][] = [
  [
    1,
    'problem.md',
    `분야: 스포츠와 운동
문제 한 문장: 비가 오면 동네에서 농구할 곳이 없다.
겪는 사람: 방과 후에 농구하는 중학생
내 생활이나 진로와 관련된 점: 나도 비 오는 날마다 쉰다.`,
    `Field: sport and fitness
The problem in one sentence: When it rains there's nowhere to play basketball.
Who has it: kids who play after school
What it has to do with my life or plans: I have to stop each time it rains.`,
  ],
  [
    2,
    'question.md',
    `화면이 사실처럼 말하는 것: 우리 구가 실내 운동할 곳이 가장 부족하다.
데이터로 답할 수 있는 질문: 체육관은 어느 구에 제일 많고, 우리 구는 몇 곳일까？
확인할 때 필요한 데이터: 구마다 있는 체육시설`,
    `What the screen states as a fact: Our district has the fewest indoor places.
A question that data can answer: Which district has most gyms, and how many does mine have?
The data I need to check it: sports facilities by district`,
  ],
  [
    3,
    'solution.md',
    `① 사람이 더 잘 판단해야 하는 것: 비 오는 날 어디로 갈지
② 그중 사람이 혼자 하기 어려운 것: 여러 곳을 한꺼번에 비교하기
③ AI의 역할과 받는 것: 추천하기. 내가 있는 곳을 받는다.
④ 규칙: 가까운 곳부터
⑤ 알려 주는 결과: 갈 수 있는 곳 세 군데`,
    `① What a person needs to judge better: where to go when it rains
② The part of it that's hard to do alone: comparing many places at once
③ The AI's role and what it takes in: Recommend. It takes in where I am.
④ The rule: nearest first
⑤ What it gives back: three places I could go to`,
  ],
  [
    4,
    'solution.md',
    `## 못 하는 것
⑥ 이 AI가 못 하는 것: 두 곳이 똑같이 가까우면 못 고른다.
⑦ 사람이 직접 확인하거나 최종 판단해야 할 것: 지금 문을 열었는지`,
    `## What it can't do
⑥ What this AI can't do: choose when two places are equally near
⑦ What a person has to check or decide: whether it's open now`,
  ],
  [
    5,
    'data-notes.md',
    `이름, 낸 곳, 링크, 시기: 공공체육시설, 연습용으로 지어낸 데이터, 2024년 말
한 줄이 뜻하는 것: 시설 한 곳
사용할 칸 두세 개와 이유: 구와 종목. 어디에 무엇이 있는지 세려고
조심할 것: 면적에 빈칸이 있다.
이 데이터로는 알 수 없는 것: 누구나 들어갈 수 있는지`,
    `Name, publisher, link, date: public sports facilities, made up for practice, end of 2024
One row is: one place
Two or three columns I'll use, and why: district and sport, to count what is where
What to watch out for: some floor areas are blank
What this data can't tell you: whether anyone may go in`,
  ],
  [
    6,
    'analysis.md',
    `큰 질문: 체육관은 어느 구에 제일 많고, 우리 구는 몇 곳일까?
작은 질문 두세 개: 구마다 몇 곳일까?
질문마다 쓸 그림: 막대`,
    `The big question: Which district has most gyms, and how many does mine have?
Two or three small questions: How many does each district have?
A picture for each: bars`,
  ],
  [
    7,
    'solution.md',
    `## 데이터를 보고 바꾼 것
사실: ${GYMS[0]?.[0]}에 ${GYMS[0]?.[1]}곳으로 제일 많다.
해석: 옆 구까지 가면 갈 곳이 더 있다.
도구를 사용하는 사람이 판단할 수 있어야 하는 것: 옆 구까지 갈지
설계에서 바뀐 것: 규칙에 옆 구도 넣었다.`,
    `## What the data changed
Fact: ${GYMS[0]?.[0]} has most, ${GYMS[0]?.[1]} gyms.
Reading: There's more choice in the next district.
What the user has to be able to judge: whether to go that far
What changed in the design: The rule now looks at the next district too.`,
  ],
  [
    8,
    'product.md',
    `누가 언제 여는 도구인가: 비 오는 날 방과 후에 여는 체육관 찾기
형태: 찾는 것을 돕는 화면
화면 두세 개: 구 고르기, 체육관 수
핵심 기능: 구 고르기 (갈 만한지 정한다)
완성 조건: 구를 고르면 수가 바뀐다.`,
    `Who opens it, when, and what it is: kids after school on a rainy day, a gym finder
Kind of tool: a search aid
Two or three screens: choosing a district, the number of gyms
Key features: choosing a district (is it worth going?)
Done when: I choose a district and the number changes.`,
  ],
  [
    9,
    'about.md',
    `이름: 비 와도 농구
한 줄 소개: 비 오는 날 갈 만한 구를 고르게 돕는 도구
틀릴 수 있는 곳: 학교 체육관이 빠져서 실제보다 적을 수 있어요.
사람이 확인할 것: 지금 들어갈 수 있는지는 가는 사람이 전화로 확인해요.`,
    `Name: Rain or Shine
One-line intro: Helps you to choose a district worth going to when it rains
Where it can be wrong: It doesn't know school gyms, so the numbers may be too low.
What a person must check: Whoever goes there calls first and asks whether it's open.`,
  ],
  [
    10,
    'launch.md',
    `무엇이 나아지나: 이걸 쓰면 비 오는 날에도 농구할 곳을 더 빨리 정할 수 있어요.
지금은 어떻게 하나: 단체 채팅에 물어본다.
그게 불편한 이유: 아무도 모를 때가 많다.
이걸 고를 이유: 구마다 바로 비교할 수 있다.
첫 사용자와 보여 줄 방법: 같이 농구하는 친구, 링크로`,
    `What gets better: With this, you can decide faster where to play when it rains.
How people do it now: They ask in the group chat.
What's annoying about that: Often nobody knows.
Why they'd pick this: It compares districts at once.
My first user, and how I'll show it: a friend I play with, by link`,
  ],
  [
    11,
    'feedback.md',
    `10초 시험에서 막힌 곳: 숫자가 무엇인지 몰랐다.
누구에게 언제 보여 줬나: 같이 농구하는 친구, 수요일
들은 말 그대로: “이 7이 뭐야?”
다음 달에도 쓰려면 필요한 것 하나: 새 데이터
고친 것 하나: 숫자 앞에 ‘체육관’을 썼다.`,
    `Where they got stuck in the ten-second test: They didn't know what the number was.
Who saw it, and when: a friend I play with, on Wednesday
What they said, word for word: "What's this 7?"
One thing it needs so people still use it next month: newer data
The one thing I fixed: The number now says "gyms".`,
  ],
  [
    12,
    'summary.md',
    `문제와 만든 것: 비 오는 날 농구할 곳이 없어서, 체육관을 찾는 도구를 만들었어요.
데이터로 알게 된 것과 바뀐 것: 옆 구에 더 많았어요. 그래서 규칙에 옆 구도 넣었어요.
제일 어려웠던 것과 그때 한 일: 질문이 너무 커서 나눴어요.
내 진로나 관심과 관련된 점: 동네를 설계하는 일이 궁금해졌어요.
다음에 확인할 질문: 체육관이 많은 구는 사람도 많을까?`,
    `The problem and what I made: There was nowhere to play when it rains, so I made a gym finder.
What the data showed, and what changed: The next district has more, so I put it into the rule.
The hardest part, and what I did: My question was too big, so I cut it up.
What it has to do with my plans or interests: Doing this got me interested in planning neighbourhoods.
What I'll check next: Do districts with many gyms have more people too?`,
  ],
];
