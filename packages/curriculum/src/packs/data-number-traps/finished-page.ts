import { readFileSync } from 'node:fs';
import { join } from 'node:path';

type Language = 'ko' | 'en';
type Files = Record<string, string>;

/** Returns the rows of a CSV file in the starter, without quotes and without the subway table's empty last column. */
function rowsOf(name: string): string[][] {
  const csv = readFileSync(join(import.meta.dirname, 'starter/data', name), 'utf8').trimEnd();
  return csv.split('\n').map((line) => [...line.matchAll(/"([^"]*)"/g)].map(([, value = '']) => value));
}

const RIDES = rowsOf('seoul-subway-20260803.csv');
const PARKS = rowsOf('seoul-parks.csv');
const PARK = 1;
const AREA = 2;
const FACILITIES = 4;

/** For tests: returns the files of a project that has passed the first `missions` missions. */
export function folderAfter(missions: number, language: Language): Files {
  const say = (ko: string, en: string) => (language === 'ko' ? ko : en);
  const answers = Object.fromEntries(
    Object.entries(ANSWERS[language]).filter(([, [mission]]) => mission <= missions),
  );
  const quote = (file: string) => `<blockquote>${answers[file]?.[1]}</blockquote>`;
  const trap = (number: number) =>
    missions > number * 2 - 1
      ? `<p>${say(`함정 ${number} 찾음`, `Trap ${number} found`)} → <a href="#def-trap${number}">${say(`함정 수첩 ${number}쪽`, `Trap notebook, page ${number}`)}</a></p>`
      : '';
  const [parksHead = [], ...parks] = PARKS;

  const sections = [
    [8, 'card', say('수첩을 닫으며', 'Closing the notebook'), () => quote('notebook.md')],
    [
      1,
      'sum',
      say('셈 기계 1판 · 합계 줄', 'Counting machine, round 1 · the totals row'),
      () => `${trap(1)}${table(RIDES, totals(['사용일자', '승차총승객수', '하차총승객수', '등록일자'], ''))}
<p>${say('연습용으로 지어낸 데이터.', 'Made-up practice data.')} OA-12914</p>`,
    ],
    [
      2,
      'trap1',
      say('함정 수첩 1쪽', 'Trap notebook, page 1'),
      () =>
        quote('sums.md') +
        table([
          RIDES[0] ?? [],
          totals(['승차총승객수', '하차총승객수'], say('— (약속에 없음)', '— (not in the promise)')),
        ]),
    ],
    [3, 'parks', say('공원 표', 'Park table'), () => table(PARKS)],
    [
      3,
      'area',
      say('셈 기계 2판 · 넓은 공원부터', 'Counting machine, round 2 · biggest first'),
      () =>
        trap(2) +
        table([
          [
            say('공원명', '공원명 (park)'),
            say('면적 (원래 값)', '면적 (as written)'),
            say('기계가 읽은 수', 'as the machine read it'),
          ],
          ...parks
            .map((park) => ({ park, digits: Number((park[AREA] ?? '').replace(/\D/g, '')) }))
            .sort((one, other) => other.digits - one.digits)
            .map(({ park, digits }) => [park[PARK] ?? '', park[AREA] ?? '', digits.toLocaleString('en')]),
        ]),
    ],
    [
      4,
      'trap2',
      say('함정 수첩 2쪽', 'Trap notebook, page 2'),
      () =>
        quote('area.md') +
        table([
          [say('공원명', '공원명 (park)'), say('면적 (원래 값)', '면적 (as written)'), say('표시', 'tag')],
          ...parks.map(({ [PARK]: name = '', [AREA]: area = '' }) => [
            name,
            area,
            /^[\d,]+㎡$/.test(area)
              ? say('맞음', 'fits')
              : area
                ? say('규칙 밖', 'breaks it')
                : say('못 정함', 'undecided'),
          ]),
        ]),
    ],
    [
      5,
      'count',
      say('셈 기계 3판 · 낱말 세기', 'Counting machine, round 3 · counting words'),
      () =>
        trap(3) +
        table([
          ['공원명', '주요시설', say('판정', 'yes or no')],
          ...parks.map(({ [PARK]: name = '', [FACILITIES]: facilities = '' }) => [
            name,
            facilities,
            facilities.includes('분수') ? say('있음', 'yes') : say('없음', 'no'),
          ]),
        ]),
    ],
    [
      6,
      'trap3',
      say('함정 수첩 3쪽', 'Trap notebook, page 3'),
      () => `${quote('count.md')}
${table([
  ['공원명', '주요시설', say('물놀이', 'water play'), say('걸린 낱말', 'caught by')],
  ...parks.map(({ [PARK]: name = '', [FACILITIES]: facilities = '' }) => {
    const [caught = ''] = /분수대|음악분수|물놀이장|물이 솟는 광장/.exec(facilities) ?? [];
    const kind = caught ? say('있음', 'yes') : facilities ? say('없음', 'no') : say('못 정함', 'undecided');
    return [name, facilities, kind, caught];
  }),
])}
<div class="count-bar yes">${say('있음', 'yes')} 5</div>
<div class="count-bar no">${say('없음', 'no')} 10</div>
<div class="count-bar open">${say('못 정함', 'undecided')} 2</div>`,
    ],
    [
      7,
      'manual',
      say('공원 표의 칸 설명서', 'Column guide to the park table'),
      () =>
        quote('manual.md') +
        table([
          [say('칸 이름', 'column'), say('셈 기계가 할 일', 'the machine’s job')],
          ...parksHead.map((column) => [
            say(column, `${column} (…)`),
            column === '지역' ? say('종류 세기', 'count by kind') : say('아직 안 적음', 'not written yet'),
          ]),
        ]),
    ],
  ] as const;

  const made = sections.filter(([mission]) => mission <= missions);
  const title = say('숫자 함정 수첩', 'The Number Trap Notebook');
  const page = `<!doctype html>
<html lang="${language}">
<head>
<meta charset="utf-8">
<title>${title}</title>
<style>blockquote { white-space: pre-line } .count-bar.yes { width: 150px } .count-bar.no { width: 300px }</style>
</head>
<body>
<h1>${title}</h1>
<nav>${made.map(([, id, name]) => `<a href="#def-${id}">${name}</a>`).join(' ')}</nav>
${made.map(([, id, name, body]) => `<section id="def-${id}">\n<h2>${name}</h2>\n${body()}\n</section>`).join('\n')}
<footer id="def-end">${say('연습 페이지', 'Practice page')} · ${title}</footer>
</body>
</html>
`;
  const texts = Object.entries(answers).map(([file, [, answer]]) => [file, `${answer}\n`]);
  return { 'index.html': page, ...Object.fromEntries(texts) };
}

function table([head = [], ...rows]: string[][], foot?: string[]): string {
  const row = (cells: string[], tag: string) =>
    `<tr>${cells.map((cell) => `<${tag}>${cell}</${tag}>`).join('')}</tr>`;
  const last = foot ? `\n<tfoot>${row(foot, 'td')}</tfoot>` : '';
  return `<table>\n${[row(head, 'th'), ...rows.map((cells) => row(cells, 'td'))].join('\n')}${last}\n</table>`;
}

/** Returns a totals row for the subway table: the sums of `columns`, and `other` in all other cells. */
function totals(columns: string[], other: string): string[] {
  const [head = [], ...rows] = RIDES;
  return head.map((column, index) =>
    columns.includes(column)
      ? rows.reduce((sum, row) => sum + Number(row[index]), 0).toLocaleString('en')
      : other,
  );
}

/** Example answers by file, with the mission that asks for each answer. */
const ANSWERS: Record<Language, Record<string, [mission: number, answer: string]>> = {
  ko: {
    'sums.md': [
      2,
      '말이 되는 합계: 탄 사람, 내린 사람\n말이 안 되는 합계: 사용일자. 날짜를 더하면 아무 날도 아니다.\n수치형 칸과 범주형 칸: 승차총승객수, 노선명\n셈 기계에게 줄 약속: 승차총승객수와 하차총승객수만 더한다.',
    ],
    'area.md': [
      4,
      '마음에 걸리는 줄: 낮달공원. 연못까지 이어 읽었다.\n면적 칸의 약속: 수 하나와 ㎡만 적는다.\n고친다면 그 방법: 안 고침\n표만 보고는 모르는 것: 달팽이공원이 얼마나 넓은지',
    ],
    'count.md': [
      6,
      '새 칸의 이름: 물놀이\n있음으로 칠 것: 분수대, 음악분수, 물놀이장, 물이 솟는 광장\n있음으로 안 칠 것: 없앤 것, 공사 중인 것\n주요시설이 빈 줄은: 못 정함\n새 칸은 수치형일까, 범주형일까: 범주형',
    ],
    'manual.md': [
      7,
      '칸의 뜻: 연번은 줄 번호, 지역은 구\n더할 칸: 없음\n종류를 셀 칸: 지역\n값을 적는 약속: 면적은 수 하나와 ㎡만\n누가 모은 표인지: 서울시. 나에게는 2차 자료',
    ],
    'notebook.md': [
      8,
      '직접 세어 본 것: 도봉구 공원 3곳\n기계와 같았나: 같았다.\n처음 합계 줄에 해 줄 말: 날짜는 더하지 말자.\n아직 모르는 것: 어떻게 셌는지\n새 표를 받으면 먼저 물을 것: 이 칸은 무엇을 적은 거야?',
    ],
  },
  en: {
    'sums.md': [
      2,
      'Totals that make sense: people getting on, people getting off\nTotals that don’t: 사용일자. Dates added up are no date.\nA numeric and a categorical column: 승차총승객수, 노선명\nThe promise for the counting machine: add up only 승차총승객수 and 하차총승객수.',
    ],
    'area.md': [
      4,
      'Rows that bother me: 낮달공원. It read the pond too.\nThe promise for the 면적 column: one number and ㎡.\nIf fixing, how: leave them\nWhat the table can’t tell you: how big 달팽이공원 is',
    ],
    'count.md': [
      6,
      'Name of the new column: water play\nWhat counts as a yes: 분수대, 음악분수, 물놀이장, 물이 솟는 광장\nWhat doesn’t: anything removed or being built\nRows where 주요시설 is empty: undecided\nIs the new column numeric or categorical: categorical',
    ],
    'manual.md': [
      7,
      'What the columns mean: 연번 is the row’s number, 지역 the district\nColumns to add up: none\nColumns to count by kind: 지역\nPromises for the values: 면적 is one number and ㎡\nWho collected the table: the city, so it’s secondary data for me',
    ],
    'notebook.md': [
      8,
      'What I counted myself: parks in 도봉구, 3\nSame as the machine: yes\nWhat I’d tell the first totals row: never add up dates.\nWhat I still don’t know: how people were counted\nWhat I’ll ask first about a new table: what does this column record?',
    ],
  },
};
