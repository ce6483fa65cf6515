/*
 * Builds the folder a learner would have after a given number of missions: an index.html and
 * Markdown answer files, in Korean or English. The CSV files in starter/data are read and parsed
 * while the module loads, and the small helpers at the bottom turn those rows into sums, counts,
 * tables and SVG pictures. folderAfter picks the sections reached so far, fills them from the data
 * and the example answers, and joins them into one page. The example answers also quote results
 * from the data, so they have to be checked whenever the CSV values change.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';
import { HEADINGS, type Section } from './shared';

type Language = 'ko' | 'en';

/** For tests: returns the files of a project that has passed the first `missions` missions. */
export function folderAfter(missions: number, language: Language): Record<string, string> {
  const say = (ko: string, en: string) => (language === 'ko' ? ko : en);
  const dust = (value: number | string) => `${value}${say('㎍/㎥', ' µg/m³')}`;
  // The first mission leaves no answer file, so one fewer is taken than missions: 3 gives
  // stand-out.md and typical.md. With 0 the slice ends at -1 and lets six answers through, but the
  // return at the end ignores them.
  const answers = Object.fromEntries(
    ANSWERS.slice(0, missions - 1).map(([file, text]) => [file, text[language]]),
  );
  // Picks the guess line out of a longer answer. The m flag lets ^ and $ match at line breaks, so
  // the English stand-out.md gives "Guess: 15 of the 31 days". An answer used here must keep a
  // line with one of these two prefixes.
  const guess = (file: string) =>
    `<h3>${say('내 짐작', 'My guess')}</h3><p>${answers[file]?.match(/^(?:짐작|Guess): .*$/m)?.[0]}</p>`;
  const note = (file: string) =>
    `<h3>${say('내 메모', 'My note')}</h3><blockquote>${answers[file]}</blockquote>`;
  // Writes the mean out as a sum that can be checked by hand: a subtotal for each seven values,
  // then total ÷ count. For 31 days that is five lines, the last with three values.
  const working = (values: number[]) => {
    const sums = groupsOfSeven(values).map((seven) => `${seven.join(' + ')} = ${sum(seven)}`);
    const total = sum(values);
    return `<p>${sums.join('<br>')}<br>${dust(grouped(total))} ÷ ${values.length} = ${dust(mean(values))}</p>`;
  };
  const source = `<small>${say('연습용으로 지어낸 데이터. 자세한 내용은 data/README.md', 'Made-up practice data. See data/README.md')}</small>`;
  const ofDays = (count: number) =>
    say(`31일 중 ${count}일 (${count}/31)`, `${count} of 31 days (${count}/31)`);
  const ofMonths = (count: number) => say(`12달 중 ${count}달 (${count}/12)`, `${count} of 12 (${count}/12)`);
  // mean returns text rounded to one decimal place, so it is turned back into a number and days
  // are compared with the same average that the page prints.
  const below = PM10.filter((value) => value < Number(mean(PM10))).length;
  const grades = GRADES.map(([name, low, high]): Bar => [name[language], daysBetween(PM10, low, high)]);
  // The names are tested in Korean whichever language the page is in, because both languages read
  // the same CSV files.
  const isWeekend = ({ weekday }: Day) => weekday === '토' || weekday === '일';
  const [weekend, weekdays] = [MARCH.filter(isWeekend), MARCH.filter((day) => !isWeekend(day))];

  // Functions and not finished strings, so a section is filled in only when it is on the page.
  // Built too early, it would read an answer that does not exist yet and print "undefined".
  const contents: Record<Section, () => string> = {
    conclusion: () => `<blockquote>${answers['answer.md']}</blockquote>
<p>${say(`처음 답: 평균 ${dust(mean(PM10))}`, `First answer: a mean of ${dust(mean(PM10))}`)}</p>`,
    first: () => `<p><strong>${dust(mean(PM10))}</strong> ${say('평균', 'mean')}, 미세먼지_PM10</p>
${working(PM10)}
${table('jongno-air-daily-202403.csv')}
<small>${say('연습용으로 지어낸 데이터.', 'Made-up practice data.')} OA-2218</small>
<p>${
      missions < 8
        ? say('상태: 아직 따져 보지 않은 답', 'Status: an answer we have not questioned yet')
        : say(
            '상태: 따져 봤어요 — 맨 위 결론 카드를 보세요',
            'Status: we questioned it — see the conclusion card at the top',
          )
    }</p>`,
    line: () => `${guess('stand-out.md')}
${dots(MARCH.map(({ date, pm10 }) => [pm10, 0, `${date}: ${dust(pm10)}`]))}
<p>${sorted(PM10).map(dust).join(', ')}</p>
<p>${say(`평균보다 낮은 날: ${ofDays(below)}`, `Days below the average: ${below} of 31 (${below}/31)`)}</p>
<p>${say(`평균보다 높은 날: ${ofDays(31 - below)}`, `Days above the average: ${31 - below} of 31 (${31 - below}/31)`)}</p>
${note('stand-out.md')}`,
    // Mean and 16th value are computed, but the mode is written in as 38, so it does not follow a
    // change in the March data.
    middle: () => `${guess('typical.md')}
<p>${say('평균', 'Mean')}: ${dust(mean(PM10))}<br>${say('16번째 값', '16th value')}: ${dust(median(PM10))}<br>${say('최빈값', 'Mode')}: ${dust(38)}</p>
<p>${sorted(PM10).join(', ')}</p>
<p>${grades.map(([name, days]) => `${name}: ${ofDays(days)}`).join('<br>')}</p>
${bars(grades)}
${note('typical.md')}`,
    // The strict comparison leaves out 168 itself, the value that the example answers name as the
    // one unusual day.
    aside: () => `${guess('set-aside.md')}
${working(PM10.filter((value) => value < 168))}
${note('set-aside.md')}`,
    shape: () => `${guess('shape.md')}
<h3>${say('3월 묶음', 'The March set')}</h3>${bars(countsByTen(PM10))}
<h3>${say('8월 묶음', 'The August set')}</h3>${bars(countsByTen(AUGUST))}
${working(AUGUST)}
<p>${say('3월의 범위', 'Range of March')}: ${dust(Math.max(...PM10))} − ${dust(Math.min(...PM10))} = ${dust(Math.max(...PM10) - Math.min(...PM10))}</p>
${source}${note('shape.md')}`,
    pairs: () => `${guess('pairs.md')}
${PAIRS.map(([across, up]) => dots(MARCH.map((day) => [day[across], day[up], `${day.date}: ${day[across]}, ${day[up]}`]))).join('\n')}
${note('pairs.md')}`,
    chance: () => `${guess('chance.md')}
${working(weekend.map(({ pm10 }) => pm10))}${working(weekdays.map(({ pm10 }) => pm10))}
<p>${say('3월 주말 평균', 'March weekend mean')}: ${dust(mean(weekend.map(({ pm10 }) => pm10)))}<br>
${say('3월 평일 평균', 'March weekday mean')}: ${dust(mean(weekdays.map(({ pm10 }) => pm10)))}</p>
${table('jongno-pm10-weekend-weekday-2024.csv')}
<p>${say('평일이 더 높았던 달', 'Months that were higher on weekdays')}: ${ofMonths(HIGHER_ON_WEEKDAYS)}<br>
${say('주말이 더 높았던 달', 'Months that were higher at weekends')}: ${ofMonths(12 - HIGHER_ON_WEEKDAYS)}</p>
${source}${note('chance.md')}`,
  };

  // The key order of HEADINGS decides which section each mission adds, so reordering those keys
  // changes what a test gets for a given count.
  const made = Object.keys(HEADINGS).slice(0, missions) as Section[];
  // The eighth mission puts its section at the top instead of at the end: the conclusion, then the
  // sections of the first seven headings.
  const onPage = missions === 8 ? ['conclusion' as const, ...made.slice(0, 7)] : made;
  const title = say('숫자 하나로 말해도 될까', 'Can One Number Say It?');
  const page = `<!doctype html>
<html lang="${language}">
<head><meta charset="utf-8"><title>${title}</title></head>
<body>
<h1>${title}</h1>
<nav>${onPage.map((name) => `<a href="#stat-${name}">${HEADINGS[name][language]}</a>`).join(' ')}</nav>
${onPage.map((name) => `<section id="stat-${name}">\n<h2>${HEADINGS[name][language]}</h2>\n${contents[name]()}\n</section>`).join('\n')}
</body>
</html>
`;
  return missions === 0 ? {} : { 'index.html': page, ...answers };
}

interface Day {
  date: string;
  weekday: string;
  pm10: number;
  pm25: number;
  ozone: number;
  nitrogenDioxide: number;
}

/**
 * trim removes the line break at the end of the file, which would otherwise become an extra row
 * with one empty cell. Every comma splits, so a cell cannot contain one, even in quotes. The path
 * starts from this module's folder, not from the working directory.
 */
const rowsOf = (file: string) =>
  readFileSync(join(import.meta.dirname, 'starter/data', file), 'utf8')
    .trim()
    .split('\n')
    .map((line) => line.split(','));
/**
 * Skips the header row and reads cells by position, so the CSV columns must stay in this order. A
 * row that is cut short gets NaN for the numbers it lacks.
 */
const daysOf = (file: string): Day[] =>
  rowsOf(file)
    .slice(1)
    .map(([date = '', weekday = '', pm10, pm25, ozone, nitrogenDioxide]) => ({
      date,
      weekday,
      pm10: Number(pm10),
      pm25: Number(pm25),
      ozone: Number(ozone),
      nitrogenDioxide: Number(nitrogenDioxide),
    }));

const MARCH = daysOf('jongno-air-daily-202403.csv');
const PM10 = MARCH.map(({ pm10 }) => pm10);
const AUGUST = daysOf('jongno-air-daily-202408.csv').map(({ pm10 }) => pm10);
/**
 * The header row needs no slice here: its words become NaN, and a comparison with NaN is false, so
 * it is not counted.
 */
const HIGHER_ON_WEEKDAYS = rowsOf('jongno-pm10-weekend-weekday-2024.csv').filter(
  ([, weekend, weekday]) => Number(weekday) > Number(weekend),
).length;
/**
 * as const keeps the exact key names in the type, so day[across] is known to be a number and not
 * just any property.
 */
const PAIRS = [
  ['pm10', 'pm25'],
  ['nitrogenDioxide', 'ozone'],
  ['pm10', 'ozone'],
] as const;
/**
 * Both bounds belong to the grade, so 80 is Moderate and 81 is Bad. This leaves no gaps for whole
 * numbers only; 80.5 would get no grade.
 */
const GRADES: [LocalizedLabel, number, number][] = [
  [{ ko: '좋음', en: 'Good' }, 0, 30],
  [{ ko: '보통', en: 'Moderate' }, 31, 80],
  [{ ko: '나쁨', en: 'Bad' }, 81, 150],
  [{ ko: '매우 나쁨', en: 'Very bad' }, 151, Number.POSITIVE_INFINITY],
];

const sum = (values: number[]) => values.reduce((total, value) => total + value, 0);
/**
 * Rounds to tenths and keeps the decimal as text: 304 over 7 values gives 434 tenths, so "43.4",
 * and a mean of 43 reads "43.0". An empty list gives "NaN".
 */
const mean = (values: number[]) => (Math.round((sum(values) * 10) / values.length) / 10).toFixed(1);
const sorted = (values: number[]) => values.toSorted((one, other) => one - other);
/**
 * Index 15 is the 16th value, which is the middle only in a list of 31, with 15 values on each
 * side.
 */
const median = (values: number[]) => sorted(values)[15] ?? 0;
const daysBetween = (values: number[], low: number, high: number) =>
  values.filter((value) => value >= low && value <= high).length;
/**
 * Makes 17 boxes, from 0–9 up to 160–169, each labelled with its lower end: 38 is counted under
 * "30" and 168 under "160". A value of 170 or more lands in no box.
 */
const countsByTen = (values: number[]) =>
  Array.from({ length: 17 }, (_, ten): Bar => [`${ten * 10}`, daysBetween(values, ten * 10, ten * 10 + 9)]);
const grouped = (value: number) => value.toLocaleString('en-US');
const groupsOfSeven = (values: number[]) =>
  Array.from({ length: Math.ceil(values.length / 7) }, (_, index) => values.slice(index * 7, index * 7 + 7));
const table = (file: string) =>
  `<table>${rowsOf(file)
    .map((cells) => `<tr>${cells.map((cell) => `<td>${cell}</td>`).join('')}</tr>`)
    .join('\n')}</table>`;
/**
 * Values are used directly as coordinates, without scaling, so a point above 180 falls outside the
 * picture.
 */
const dots = (points: [x: number, y: number, title: string][]) =>
  `<svg viewBox="0 0 180 180">${points.map(([x, y, title]) => `<circle cx="${x}" cy="${y}" r="3"><title>${title}</title></circle>`).join('\n')}</svg>`;

type Bar = [name: string, days: number];
/**
 * Each bar takes 40 units, so the width of 680 holds exactly the 17 boxes of countsByTen. A day is
 * 4 units high, measured up from y = 100: 5 days give a bar from 80 to 100, with the count just
 * above it at 78 and the name below at 115.
 */
const bars = (all: Bar[]) =>
  `<svg viewBox="0 -10 680 130">${all.map(([name, days], index) => `<rect x="${index * 40}" y="${100 - days * 4}" width="38" height="${days * 4}"/><text x="${index * 40}" y="115">${name}</text><text x="${index * 40}" y="${98 - days * 4}">${days}</text>`).join('\n')}</svg>`;

/** Example answers, one for each mission from the second one on. */
const ANSWERS: [file: string, text: LocalizedLabel][] = [
  [
    'stand-out.md',
    {
      ko: '짐작: 31일 중 15일\n떨어져 있는 점: 있다\n몇 개: 1개\n어느 날: 3월 29일',
      en: 'Guess: 15 of the 31 days\nA dot on its own: yes\nHow many: 1\nWhich day: 29 March',
    },
  ],
  [
    'typical.md',
    {
      ko: '짐작: 한가운데 값이 더 작다\n직접 센 가운데 값: 44\n3월을 대표할 값: 중앙값\n까닭: 보통날에 더 가까워서',
      en: 'Guess: the middle value is smaller\nThe middle value I found: 44\nMy value for March: the median\nWhy: it is closer to a usual day',
    },
  ],
  [
    'set-aside.md',
    {
      ko: '짐작: 평균\n뺄 날과 까닭: 3월 29일, 혼자 떨어져 있어서\n내 셈: 평균 43.4, 중앙값 43.5\nAI의 셈과 비교하면: 같다\n결정: 안 뺀다',
      en: 'Guess: the mean\nDays to leave out, and why: 29 March, it is on its own\nMy sums: mean 43.4, median 43.5\nCompared with the AI’s sums: the same\nDecision: it stays',
    },
  ],
  [
    'shape.md',
    {
      ko: '짐작: 8월이 더 작고 모여 있다\n가운데: 27쯤\n퍼진 정도: 32\n모양: 언덕 하나\n8월을 대표할 값: 평균',
      en: 'Guess: August is smaller and closer together\nMiddle: about 27\nSpread: 32\nShape: one hill\nMy value for August: the mean',
    },
  ],
  [
    'pairs.md',
    {
      ko: '짐작: 많았다\n그림 1: 같이 커지는 그림\n그림 2: 거꾸로 가는 그림\n그림 3: 흩어진 그림\n무리에서 떨어진 점: 그림 1의 29일',
      en: 'Guess: more\nPicture 1: up together\nPicture 2: one up, one down\nPicture 3: scattered\nAway from the crowd: the 29th in picture 1',
    },
  ],
  [
    'chance.md',
    {
      ko: '짐작: 10달\n동전: 열 번 가운데 네 번\n친구의 말: 동전도 그쯤은 나온다\n고쳐 쓴 말: 3월에는 평일 평균이 더 높았어',
      en: 'Guess: 10 months\nCoins: four times out of ten\nMy friend’s claim: a coin does that too\nRewritten: in March the weekday mean was higher',
    },
  ],
  [
    'answer.md',
    {
      ko: '다시 쓴 답: 보통 44쯤, 하루만 168\n고른 값과 까닭: 중앙값\n뺀 날: 없음\n범위나 나쁜 날: 이틀\n아직 모르는 것: 다른 측정소',
      en: 'My answer now: usually about 44, one day 168\nThe value I chose, and why: the median\nLeft out: none\nRange or bad days: two days\nWhat I still don’t know: other stations',
    },
  ],
];
