/*
 * Builds the example project folder of a student who has finished a given number of missions: one
 * HTML page plus the answer files written so far. The CSV is read and ranked once, when the module
 * loads, so the page's tables and top spots come from the data and not from fixed text.
 * folderAfter picks the answers and sections for the mission count, and the section bodies then
 * pull in the shared rankings, quoted answers and the small table and number formatters. Answers
 * and sections have to stay in step, since a body reads answers by file name and line position.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { DATASET } from './shared';

type Language = 'ko' | 'en';

/**
 * The path starts from this module's own folder, so the working directory doesn't matter. trimEnd
 * comes before the split because a final newline would otherwise add a row with one empty cell.
 * Cells are cut at each comma, so the CSV can't hold quoted cells with commas in them.
 */
const TABLE = readFileSync(
  join(import.meta.dirname, 'starter/data/seoul-library-usage-2018-2023.csv'),
  'utf8',
)
  .trimEnd()
  .split('\n')
  .map((line) => line.split(','));
const [COLUMNS = [], ...ROWS] = TABLE;
/**
 * Cells are taken by position: name, number of libraries, loans. Multiplying by 10 before rounding
 * and dividing by 10 after it keeps one decimal: 298381 loans in 3 libraries give 994603.33, then
 * 994603, then 99460.3.
 */
const PLACES = ROWS.map(([name = '', libraries, loans]) => ({
  name,
  loans: Number(loans),
  perLibrary: Math.round((Number(loans) * 10) / Number(libraries)) / 10,
}));

/** The only row that is not a district, so the student leaves it out. */
const LEFT_OUT = '서울도서관';
/**
 * Ranks all places, including the one left out below, because the first answer is given before
 * anything is excluded. toSorted returns a new array, so PLACES keeps the order of the CSV, which
 * the table in the “fair” section relies on.
 */
const BY_LOANS = PLACES.toSorted((one, other) => other.loans - one.loans);
const PER_LIBRARY = PLACES.filter(({ name }) => name !== LEFT_OUT).toSorted(
  (one, other) => other.perLibrary - one.perLibrary,
);
const FIRST_TOP = BY_LOANS[0]?.name;
const TOP_NOW = PER_LIBRARY[0]?.name;

/** For tests: returns the files of a project that has passed the first `missions` missions. */
export function folderAfter(missions: number, language: Language): Record<string, string> {
  const say = (ko: string, en: string) => (language === 'ko' ? ko : en);
  // The first mission has no answer file, so three missions give the first two entries of ANSWERS.
  // The entries must therefore stay in mission order. Without Math.max, zero missions would become
  // slice(0, -1) and return all the answers but the last.
  const answers = Object.fromEntries(
    ANSWERS.slice(0, Math.max(0, missions - 1)).map(([file, ko, en]) => [file, say(ko, en)]),
  );
  // A file that isn't among the answers yet would be quoted as the text “undefined”. That's why
  // the section bodies are functions: they run after the filter below, when their answers exist.
  const quote = (file: string) => `<blockquote>${answers[file]}</blockquote>`;
  /** Returns a line of an answer, without the label before the colon. */
  const words = (file: string, line: number) => answers[file]?.split('\n')[line]?.replace(/^[^:]*: /, '');
  const practice = say('연습용으로 지어낸 데이터.', 'Made-up practice data.');
  const licence = say('공공누리 제1유형', 'KOGL Type 1');

  // In page order.
  const sections: [mission: number, id: string, heading: string, body: () => string][] = [
    [
      8,
      'conclusion',
      say('결론 카드', 'Conclusion card'),
      () => `${quote('doubt.md')}${quote('answer.md')}
<p>${say(`처음 1등: ${FIRST_TOP} → 지금 1등: ${TOP_NOW}`, `First top spot: ${FIRST_TOP} → Top spot now: ${TOP_NOW}`)}</p>`,
    ],
    [
      1,
      'first',
      say('첫 번째 답', 'The first answer'),
      () => `<p>${FIRST_TOP}, 대출건수</p>
${table(TABLE.map((row) => row.map(grouped)))}
<small>${practice} ${DATASET}, OA-22644, ${licence}</small>`,
    ],
    [
      2,
      'doubt',
      say('내 의심 딱지', 'My doubt tag'),
      () => `${quote('doubt.md')}
<p>${
        missions < 8
          ? say('아직 답하지 않음', 'Not answered yet')
          : say('답함 — 맨 위 결론 카드를 보세요', 'Answered — see the conclusion card at the top')
      }</p>`,
    ],
    [
      3,
      'fair',
      say('새 답', 'The new answer'),
      () => `${quote('compare.md')}
<svg viewBox="0 0 600 500">${PER_LIBRARY.map(({ name, perLibrary }, index) => `<rect y="${index * 20}" width="${perLibrary / 1500}" height="16"/><text x="400" y="${index * 20 + 12}">${name} ${grouped(perLibrary)}</text>`).join('\n')}</svg>
${table([
  [
    '구분',
    say(
      '대출건수 ÷ 도서관수 (소수 둘째 자리에서 반올림)',
      '대출건수 ÷ 도서관수 (rounded to one decimal place)',
    ),
  ],
  ...PLACES.map(({ name, perLibrary }) => [
    name,
    name === LEFT_OUT ? say('뺌', 'left out') : grouped(perLibrary),
  ]),
])}
<p>${say('이 방법으로 센 1등', 'Top spot by this method')}: ${TOP_NOW}</p>
<p>${say('계산 전 내 예상', 'My guess before counting')}: ${words('compare.md', 4)}</p>`,
    ],
    [
      4,
      'check',
      say('확인한 것', 'What I checked'),
      () => `${quote('check.md')}
<p>${say(`1등: ${TOP_NOW} (그대로)`, `Top spot: ${TOP_NOW} (unchanged)`)}</p>`,
    ],
    [
      5,
      'shapes',
      say('같은 기록, 세 가지 모양', 'One record, three shapes'),
      () =>
        `${threeShapes(say)
          .map(
            (shape, index) => `<h3>${say('모양', 'Shape')} ${'ABC'[index]}</h3>
${shape}
<p>${say('내 이름표', 'My label')}: ${words('shapes.md', index)}</p>`,
          )
          .join('\n')}
<p>${say('내 주변의 비정형 데이터', 'Unstructured data around me')}: ${words('shapes.md', 3)}</p>`,
    ],
    [
      7,
      'ai-map',
      say('AI 지도', 'The AI map'),
      () => `<svg viewBox="0 0 600 320"><circle cx="220" cy="160" r="150"/><text x="120" y="60">AI</text>
<circle cx="270" cy="180" r="70"/><text x="215" y="150">${say('머신러닝', 'Machine learning')}</text>
<circle cx="400" cy="180" r="110"/><text x="420" y="110">${say('데이터 과학', 'Data science')}</text>
<circle cx="440" cy="200" r="5"/><text x="400" y="225">${say('오늘 1등 가리기', "Finding today's top spot")}</text>
<circle cx="315" cy="190" r="5"/><text x="200" y="215">${say('내가 떠올린 머신러닝', 'Machine learning I thought of')}</text></svg>
<p>${words('ai.md', 1)}</p><p>${words('ai.md', 2)}</p>`,
    ],
    [
      6,
      'source',
      say('이 데이터의 이력서', "This data's history"),
      () => `<p>${practice} ${DATASET}, OA-22644, ${licence}</p>
<p>도서관수: ${say('2023년 말', 'end of 2023')}. 대출건수: ${say('2018년부터 2023년까지', '2018 to 2023')}</p>
${quote('history.md')}`,
    ],
  ];

  // Filtering keeps the page order, which differs from the mission order: the conclusion belongs
  // to mission 8 but stands first. After three missions the page has the sections first, doubt and
  // fair, and with zero missions it has none.
  const made = sections.filter(([mission]) => mission <= missions);
  const title = say('데이터로 1등 가리기', 'Settle It with Data');
  // The links and the sections both come from the filtered list, so each link has a section with
  // the matching “ds-” id.
  const page = `<!doctype html>
<html lang="${language}">
<head><meta charset="utf-8"><title>${title}</title></head>
<body>
<h1>${title}</h1>
<nav>${made.map(([, id, heading]) => `<a href="#ds-${id}">${heading}</a>`).join(' ')}</nav>
${made.map(([, id, heading, body]) => `<section id="ds-${id}">\n<h2>${heading}</h2>\n${body()}\n</section>`).join('\n')}
</body>
</html>
`;
  return { 'index.html': page, ...answers };
}

/** Formats numbers with thousands separators, and returns other texts unchanged. */
function grouped(value: string | number): string {
  // The type decides the decimals: CSV cells are strings and stay whole, while computed averages
  // are numbers and show at least one. So '298381' becomes 298,381 and the number 5 becomes 5.0. A
  // text that doesn't start with a digit, such as a name or a column heading, skips Number and so
  // can't turn into NaN.
  const decimals = typeof value === 'number' ? 1 : 0;
  return /^\d/.test(`${value}`)
    ? Number(value).toLocaleString('en', { minimumFractionDigits: decimals })
    : `${value}`;
}

function table(rows: string[][]): string {
  // Cells go into the markup as they are, so callers format numbers first. The heading row gets
  // the same td cells as the others.
  return `<table>\n${rows.map((cells) => `<tr>${cells.map((cell) => `<td>${cell}</td>`).join('')}</tr>`).join('\n')}\n</table>`;
}

/** Returns the second row of the table as JSON, as a sentence and as a table. */
function threeShapes(say: (ko: string, en: string) => string): string[] {
  const [, row = []] = ROWS;
  // Relies on the column order name, libraries, loans, users, books. If the CSV's columns move,
  // this line and PLACES must change together.
  const [name, libraries = '', loans = '', users = '', books = ''] = row;
  // Pairs each heading with its value for Object.fromEntries. The name stays a string and the rest
  // become numbers, so the JSON shows them without quotes.
  const tagged = row.map((value, index) => [COLUMNS[index], index === 0 ? value : Number(value)]);
  return [
    `<pre>${JSON.stringify(Object.fromEntries(tagged), null, 2)}</pre>`,
    `<p>${say(
      `${name}의 도서관 ${libraries}곳은 책이 ${grouped(books)}권이고, ${grouped(loans)}번 빌려줬고, 이용자수는 ${grouped(users)}이에요.`,
      `The ${libraries} libraries of ${name} hold ${grouped(books)} books, lent them ${grouped(loans)} times and had ${grouped(users)} users.`,
    )}</p>`,
    table([COLUMNS, row.map(grouped)]),
  ];
}

/** Example answers, one for each mission from the second one on. */
const ANSWERS: [file: string, ko: string, en: string][] = [
  [
    'doubt.md',
    '도서관이 많은 구가 당연히 많이 빌려주는 거 아닌가?',
    'Don’t districts with many libraries lend more anyway?',
  ],
  [
    'compare.md',
    '질문: 도서관 한 곳이 책을 제일 많이 빌려주는 곳은?\n한 줄은: 그 이름의 도서관들을 모두 더한 기록\n셀 것: 대출건수 ÷ 도서관수\n뺄 줄: 서울도서관. 구가 아니라서\n예상 1등: 강남구',
    'Question: Where does one library lend the most?\nOne row is: all libraries of that name together\nCount: 대출건수 ÷ 도서관수\nLeave out: 서울도서관, it’s no district\nMy guess: 강남구',
  ],
  [
    'check.md',
    '내 셈: 종로구 298,381 ÷ 3 = 99,460.3\n페이지와 비교: 같다\n정리할 것: 없음\n바꿀 것: 없음. 수가 맞아서',
    'My calculation: 종로구 298,381 ÷ 3 = 99,460.3\nCompared with the page: the same\nTo tidy: none\nTo change: none, the numbers are right',
  ],
  [
    'shapes.md',
    '모양 A: 반정형. 칸은 없는데 값마다 이름표가 있다\n모양 B: 비정형. 그냥 문장이다\n모양 C: 정형. 칸이 정해진 표다\n내 주변의 비정형 데이터: 급식 줄에서 들리는 말소리',
    'Shape A: semi-structured, no columns but name tags\nShape B: unstructured, just a sentence\nShape C: structured, a table with set columns\nUnstructured data around me: voices in the lunch queue',
  ],
  [
    'history.md',
    '낸 곳과 기간: 서울특별시, 대출건수는 2023년까지\n바뀐 것 하나: 숫자를 연습용으로 지어냈다\n이 데이터로 알 수 없는 것 하나: 한 사람이 몇 권을 빌리는지',
    'Publisher and period: the city, loans up to 2023\nOne thing that was changed: the numbers are made up\nOne thing this data can’t tell you: how many books one person borrows',
  ],
  [
    'ai.md',
    'AI와 머신러닝: 머신러닝은 AI 안에 있다\n오늘 쓴 방법: 머신러닝이 아니다. 나누기만 했다\n머신러닝이라면: 다음 달에 몇 권 빌릴지. 달마다 센 기록이 더 있어야 한다',
    'AI and machine learning: machine learning is inside AI\nToday’s method: not machine learning, I only divided\nWith machine learning: next month’s loans, with records for every month',
  ],
  [
    'answer.md',
    '내 답: 은평구. 대출건수 ÷ 도서관수로 셌고, 서울도서관은 구가 아니라서 뺐다\n아직 모르는 것: 도서관이 얼마나 큰지\n있으면 좋을 데이터: 도서관마다 열람석 수\n정할 수 있는 것: 은평구 도서관에 책수레를 더 놓을지',
    'My answer: 은평구 by 대출건수 ÷ 도서관수, without 서울도서관, which is no district\nWhat I still don’t know: how big the libraries are\nData I’d like: the seats of each library\nWhat it helps decide: whether libraries in 은평구 get more book trolleys',
  ],
];
