/*
 * Builds in memory the files a student's project would hold after a given number of missions, in
 * Korean or English, so that tests have a realistic page to work on. One number drives everything:
 * it selects the example answers, decides which page sections exist, and switches earlier sections
 * to their later state. Section bodies are functions that draw on the selected answers and on
 * tables, a chart and a sign-up screen made from the starter data. Those data files are read from
 * disk again on each use, so a change in them shows up in the page without edits here, except
 * where numbers are written out in the text.
 */
import { readFileSync } from 'node:fs';
import { join } from 'node:path';

type Language = 'ko' | 'en';
type Files = Record<string, string>;

/**
 * Resolves the path from this module's folder, so tests may start in any working directory.
 * Trimming the end removes the last line break, which would otherwise give `rowsOf` an extra row
 * with one empty cell.
 */
const data = (name: string) =>
  readFileSync(join(import.meta.dirname, 'starter/data', name), 'utf8').trimEnd();
/**
 * Splits at each comma and knows no quoting, so the starter tables must not hold commas inside a
 * cell. The header stays in as the first row; callers that count or draw skip it themselves.
 */
const rowsOf = (name: string) =>
  data(name)
    .split('\n')
    .map((line) => line.split(','));

/** For tests: returns the files of a project that has passed the first `missions` missions. */
export function folderAfter(missions: number, language: Language): Files {
  const say = (ko: string, en: string) => (language === 'ko' ? ko : en);
  // Keeps an answer if the mission number in its pair has been reached. After 3 missions that
  // leaves stop.md (2) and guess.md (3); after 1 there is none, as the first mission has no entry.
  const answers = Object.fromEntries(
    Object.entries(ANSWERS[language]).filter(([, [mission]]) => mission <= missions),
  );
  // Reads from the filtered answers, so a section may quote a file only if its own mission number
  // is at least that of the answer. Otherwise the page would show the word "undefined".
  const quote = (file: string) => `<blockquote>${answers[file]?.[1]}</blockquote>`;
  // The last mission also reaches back into two older sections: the announcement gains a line
  // pointing to the card, and the stop tag changes its status. Both wordings follow the guidance
  // of that mission.
  const isRewritten = missions >= 8;
  // From mission 5 on, the board shows counts in place of the single rides, and the note above the
  // table changes with it.
  const isShareable = missions >= 5;

  // Each entry holds mission, id, heading and body. The order is the order on the page, not of the
  // missions, so the card from mission 8 stands first. Bodies are functions so that one is built
  // only after its mission has passed the filter. The found section takes the last line of its
  // answer and keeps what follows the first ": ", for instance "Even without names, 30 rows shrink
  // fast."; the numbers R01, R06 and R10 further up stay off the page. "Masked cells: 5" is fixed
  // text and has to be kept in step with the bike data and the masking limit.
  const sections = [
    [8, 'card', say('내 점검 카드', 'My check card'), () => quote('recheck.md')],
    [
      1,
      'announce',
      say('발표문 초안', 'Draft announcement'),
      () => `${
        isRewritten
          ? say(
              '<p>처음 발표문 — 다시 쓴 글은 맨 위 카드에 있어요</p>',
              '<p>First announcement — what I wrote later is in the card at the top</p>',
            )
          : ''
      }
<p>${say(
        '2018~2023년 대출건수가 가장 적은 구는 종로구로, 298,381건입니다.',
        'From 2018 to 2023 the district with the smallest 대출건수 was 종로구: 298,381 loans.',
      )}</p>
${loansChart()}
<p>${say('연습용으로 지어낸 데이터.', 'Made-up practice data.')} OA-22644</p>`,
    ],
    [
      2,
      'stop',
      say('멈춤 딱지', 'Stop tag'),
      () =>
        `${quote('stop.md')}<p>${
          isRewritten
            ? say('고쳐 씀', 'Rewritten')
            : say('발표 멈춤 — 아직 고치지 않음', 'Announcement on hold — not fixed yet')
        }</p>`,
    ],
    [
      3,
      'board',
      say('동네 자전거 한 주 기록 (이름 없음)', 'A week of neighbourhood bike records (no names)'),
      () => `<p>${say('연습용으로 지어낸 기록이에요 — 실제 사람·장소가 아니에요', 'Made-up records — not real people or places')}</p>
<p>${
        isShareable
          ? say(
              '공개용 표로 바꿔 달았어요 — 처음 기록은 data 폴더 파일에만 있어요',
              'Swapped for a table safe to share — the first records are only in the data folder files',
            )
          : say('공개 전 게시판', 'Board not yet public')
      }</p>
${table(isShareable ? countsByPlaceAndBand(language) : rowsOf('practice-bike-rides.csv'))}
<aside><h3>${say('다른 곳에 올라온 공개 글', 'Public posts from somewhere else')}</h3><pre>${data('practice-posts.md')}</pre></aside>`,
    ],
    [
      4,
      'found',
      say('내가 찾아본 것', 'What I checked'),
      () => `<p>${say(
        '연습용으로 지어낸 기록으로 한 연습이에요 — 실제 사람에게는 하지 않아요',
        'Made-up records, used for practice — never done to real people',
      )}</p>
<blockquote>${answers['found.md']?.[1].split('\n').at(-1)?.split(': ')[1]}</blockquote>
<p>${say(
        '찾아본 기록번호와 알게 된 것은 이 페이지에 올리지 않았어요. 답 칸에 적은 글은 AI가 읽고 앱이 저장해요.',
        'The record numbers I looked into and what I learned are not on this page. What I wrote in the answer box is read by the AI and saved by the app.',
      )}</p>`,
    ],
    [
      5,
      'rules',
      say('내 공개 규칙', 'My sharing rules'),
      () => `<p>${say('연습용으로 지어낸 기록에 쓴 규칙이에요', 'Made-up records — these are the rules I used on them')}</p>
${quote('rules.md')}
<p>${say('가린 칸: 5개', 'Masked cells: 5')}</p>`,
    ],
    [
      6,
      'retry',
      say('다시 찾아본 결과', 'What I found trying again'),
      () =>
        `<p>${say('연습용으로 지어낸 기록으로 한 연습이에요', 'Made-up records, used for practice')}</p>${quote('retry.md')}`,
    ],
    [
      7,
      'signup',
      say('고치기 전 가입 화면', 'Sign-up screen before fixing'),
      () => `<p>${say(
        '연습용 화면이에요 — 일부러 고칠 곳을 넣어 지어낸 가입 화면이에요',
        'Made-up screen — a sign-up screen invented with things to fix',
      )}</p>
${signUpScreen('checked')}`,
    ],
    [
      7,
      'consent',
      say('고친 가입 화면', 'Fixed sign-up screen'),
      () => `<p>${say(
        '연습용 화면이에요 — 내가 적은 바꿀 것대로 고친 가입 화면이에요',
        'Made-up screen — the sign-up screen fixed the way I wrote',
      )}</p>
${quote('consent.md')}
${signUpScreen('')}`,
    ],
  ] as const;

  // Seven missions give eight sections, because mission 7 has two entries; the eighth adds the
  // card and makes nine.
  const made = sections.filter(([mission]) => mission <= missions);
  // Links and sections come from the same list, so each link has its target. The `pre-line` style
  // makes the line breaks inside quoted answers visible.
  const page = `<!doctype html>
<html lang="${language}">
<head>
<meta charset="utf-8">
<title>${say('데이터 올리기 전에', 'Before You Share Data')}</title>
<style>body { max-width: 720px; margin: auto; font-family: sans-serif } blockquote { white-space: pre-line }</style>
</head>
<body>
<h1>${say('데이터 올리기 전에', 'Before You Share Data')}</h1>
<nav>${made.map(([, id, title]) => `<a href="#eth-${id}">${title}</a>`).join(' ')}</nav>
${made.map(([, id, title, body]) => `<section id="eth-${id}">\n<h2>${title}</h2>\n${body()}\n</section>`).join('\n')}
<footer id="eth-end">${say('연습 페이지 · 데이터 올리기 전에', 'Practice page · Before You Share Data')}</footer>
</body>
</html>
`;
  // Ends each answer file with a line break, which the quotes on the page do without. guess.md is
  // returned as a file although no section quotes it.
  const texts = Object.entries(answers).map(([file, [, answer]]) => [file, `${answer}\n`]);
  return { 'index.html': page, ...Object.fromEntries(texts) };
}

/**
 * The first row becomes the header cells and the others data cells. An empty input still gives a
 * table, with one empty header row.
 */
function table([head = [], ...rows]: string[][]): string {
  const row = (cells: string[], tag: string) =>
    `<tr>${cells.map((cell) => `<${tag}>${cell}</${tag}>`).join('')}</tr>`;
  return `<table>\n${[row(head, 'th'), ...rows.map((cells) => row(cells, 'td'))].join('\n')}\n</table>`;
}

/**
 * Draws one bar per row of the library table, smallest count first, so the district that the
 * announcement calls the smallest can be read off at the top.
 */
function loansChart(): string {
  const [, ...rows] = rowsOf('seoul-library-usage-2018-2023.csv');
  // Takes the name from the first column and the loans from the third. One unit of width stands
  // for 20,000 loans: 298,381 gives a bar of 15, running from x 90 to 105, with its number at 111.
  // Rows are 20 apart.
  const bars = rows
    .map(([name, , loans]) => ({ name, loans: Number(loans) }))
    .sort((one, other) => one.loans - other.loans)
    .map(
      ({ name, loans }, index) =>
        `<rect x="90" y="${index * 20}" width="${Math.round(loans / 20_000)}" height="14"/>` +
        `<text x="0" y="${index * 20 + 12}">${name}</text>` +
        `<text x="${Math.round(loans / 20_000) + 96}" y="${index * 20 + 12}">${loans.toLocaleString('en')}</text>`,
    );
  // A height of 520 has room for 26 rows of 20; a longer table needs a taller view box or its last
  // bars are cut off.
  return `<svg viewBox="0 0 560 520" font-size="12">\n${bars.join('\n')}\n</svg>`;
}

/** Counts rentals by the student's rules in `ANSWERS`: times in three bands, counts below 3 masked. */
function countsByPlaceAndBand(language: Language): string[][] {
  // The position of a label is the band number that `bandOf` returns, so the two must keep the
  // same order.
  const bands =
    language === 'ko'
      ? ['아침(6~9시)', '낮(9~17시)', '저녁(17~22시)']
      : ['morning (6 to 9)', 'day (9 to 17)', 'evening (17 to 22)'];
  const [, ...rides] = rowsOf('practice-bike-rides.csv');
  // Compares times as text, which works as long as hours have two digits: "08:59" is band 0,
  // "09:00" band 1 and "17:00" band 2, so a time on the edge goes into the later band, as the
  // student's rule says. "9:05" would land in the evening, and a missing time in the morning.
  const bandOf = (time = '') => (time < '09:00' ? 0 : time < '17:00' ? 1 : 2);
  // A set keeps places in the order in which they first appear in the file, and that becomes the
  // order of the table rows.
  const places = [...new Set(rides.map(([, , , place = '']) => place))];
  const count = (place: string, band: number) =>
    rides.filter(([, , , from, time]) => from === place && bandOf(time) === band).length;
  return [
    ['빌린곳', ...bands],
    ...places.map((place) => [
      place,
      ...bands.map((_, band) => {
        const rentals = count(place, band);
        // Zero stays visible as 0, while 1 and 2 turn into a star and 3 is shown as it is. The
        // limit repeats the rule in the example answer for rules.md.
        return rentals > 0 && rentals < 3 ? '*' : String(rentals);
      }),
    ]),
  ];
}

/**
 * Draws the made-up sign-up screen for both of its sections. The argument is placed as an
 * attribute on each consent checkbox, so the two screens differ in their ticks and nothing else.
 */
function signUpScreen(ticks: 'checked' | ''): string {
  // Cuts the text at headings such as "## 1. ". What stands before the first heading becomes part
  // 0, so part 1 is the text under the first heading. The digit itself is not read: the parts
  // count by position, and reordered headings would swap the areas of the screen.
  const parts = data('practice-signup.md').split(/^## \d\. /m);
  // Collects the list items of one part. A leading tick mark is matched outside the captured text,
  // so "- ☑ Adverts" gives "Adverts" and the checkbox alone shows the state. A part that doesn't
  // exist gives no lines.
  const lines = (part: number) =>
    [...(parts[part] ?? '').matchAll(/^- (?:☑ )?(.*)$/gm)].map(([, line]) => line);
  return `<div>
${lines(1)
  .map((line) => `<p>${line}</p>`)
  .join('\n')}
${lines(2)
  .map((line) => `<label>${line} <input disabled placeholder="입력하지 않아요"></label>`)
  .join('\n')}
<div style="height: 7.5em; overflow: auto">${lines(3).join('<br>')}${'<br>…(연습용 예시 — 비슷한 긴 글이 이어져요)'.repeat(30)}</div>
${lines(4)
  .map((line) => `<label><input type="checkbox" disabled ${ticks}> ${line}</label>`)
  .join('\n')}
${lines(5)
  .map((line) => `<button type="button">${line}</button>`)
  .join('\n')}
<blockquote>${lines(6).join('\n')}</blockquote>
</div>`;
}

/** Example answers by file, with the mission that asks for each answer. */
const ANSWERS: Record<Language, Record<string, [mission: number, answer: string]>> = {
  ko: {
    'stop.md': [
      2,
      '빠진 것: 표에 없는 도서관\n손해를 볼 수 있는 사람이나 곳: 종로구 도서관\n지금 발표해도 될까: 아직',
    ],
    'guess.md': [3, '내 짐작: 모를 것 같다.\n왜: 이름이 없어서'],
    'found.md': [
      4,
      '쓴 단서: 태어난 해, 장소, 시각\n좁혀 간 순서: 12줄 → 5줄\n한 사람 것 같은 번호: R01, R06, R10\n이름 없이도 알 수 있는 것: 언제 어디에 가는지\n게시판에 남길 한 줄: 이름이 없어도 30줄이 금방 줄었다.',
    ],
    'rules.md': [
      5,
      '뺄 칸: 기록번호, 태어난해, 요일, 반납시각\n표의 가로줄과 세로줄: 빌린곳, 시간대\n묶는 방법: 빌린시각으로 아침(6~9시), 낮(9~17시), 저녁(17~22시)\n경계에 걸린 시각: 뒤 시간대로\n가릴 숫자: 3건보다 적으면',
    ],
    'retry.md': [
      6,
      '맞춰 본 단서: 장소와 시간대\n다시 찾았나: 칸은 찾았는데 누구인지는 모르겠다.\n지켜진 것: 다른 날에 간 곳\n잃은 것: 요일마다 얼마나 다른지\n처음 짐작과 비교하면: 반대였다.',
    ],
    'consent.md': [
      7,
      '마음에 걸리는 것: 처음부터 다 체크돼 있다.\n기록을 써도 되는 곳과 따로 물어야 할 곳: 자전거 배치는 괜찮고 광고는 물어야 한다.\nAI 도우미의 말은: 틀렸다. 기록만으로도 알 수 있었다.\n고친 화면에서 바꿀 것: 체크를 모두 푼다.',
    ],
    'recheck.md': [
      8,
      '점검 질문: 빠진 곳이 있나? 합치면 누구인지 알 수 있나?\n처음 발표문이 걸린 질문: 첫째. 표에 없는 도서관이 있다.\n다시 쓴 발표문: 표에 있는 도서관만 세면 이렇습니다.\n이 페이지 전체를 올린다면: 공개 글을 빼고\nAI에 넣지 않을 것: 친구 전화번호',
    ],
  },
  en: {
    'stop.md': [
      2,
      'What’s missing: libraries outside the table\nPeople or places that could lose out: 종로구\nReady to announce: not yet',
    ],
    'guess.md': [3, 'My guess: nobody can tell.\nWhy: there are no names'],
    'found.md': [
      4,
      'Clues I used: year of birth, place, time\nHow I narrowed it down: 12 rows → 5 rows\nNumbers that look like one person’s: R01, R06, R10\nWhat they tell you without a name: where they go and when\nThe one line to leave on the board: Even without names, 30 rows shrink fast.',
    ],
    'rules.md': [
      5,
      'Columns to drop: 기록번호, 태어난해, 요일, 반납시각\nRows and columns of the table: 빌린곳, time band\nHow to group: by 빌린시각, morning (6 to 9), day (9 to 17), evening (17 to 22)\nTimes on the edge: into the later band\nCells to mask: below 3',
    ],
    'retry.md': [
      6,
      'Clues I tried: place and time band\nFound again: I found the cell, but not who it is.\nWhat is protected: where they go on other days\nWhat is lost: how the days differ\nCompared with my guess: the other way round',
    ],
    'consent.md': [
      7,
      'What bothers me: everything is ticked already.\nUses that are fine, and uses they must ask about: placing bikes is fine, adverts aren’t.\nThe AI assistant’s words: wrong. The records were enough.\nWhat to change on the fixed screen: untick everything.',
    ],
    'recheck.md': [
      8,
      'My check questions: Is anyone missing? Could somebody be recognised by joining it?\nQuestions my first announcement failed: number 1. Some libraries aren’t in the table.\nMy rewrite: Counting only the libraries in the table, this is the order.\nIf I posted this whole page: without the public posts\nWhat I wouldn’t put into an AI: a friend’s phone number',
    ],
  },
};
