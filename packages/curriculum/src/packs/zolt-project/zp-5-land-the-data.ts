/*
 * Defines the mission in which a student brings in a dataset, reads it and notes what it can and
 * cannot tell. The student sends one of three request sentences, the AI stores the result at one
 * fixed path and shows it on the page, and the student then writes five lines of notes. The checks
 * follow those three results: the CSV file, the notes and the section on the page. Texts come as
 * pairs, Korean first and English second. The missions that draw charts and build the tool read
 * the same CSV afterwards, so they depend on this one having put it there.
 */
import { isAnswered } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { zoltProject } from './context';
import { hasSection, studioGuidance } from './shared';

/**
 * The answer box saves to this file and the notes check reads it, so both take the name from here.
 * The label of the answer spells the name out by hand, and so does the guidance in
 * zp-8-build-the-tool, which has the AI read the cautions and limits in these notes before it puts
 * claims on the screen. A rename has to reach those texts as well.
 */
const FILE = 'data-notes.md';
/**
 * Whichever way the data comes in, it ends up here, and two checks read it. The first needs two
 * neighbouring lines with a comma in each: a,b followed by 1,2 passes, while a lone header line or
 * text split by tabs without commas fails. The second is pinned to the very first character, fails
 * if U+FFFD stands among the first 65001 characters, and needs at least one character, so an empty
 * file fails too. The guidance and the later missions write this path out literally, so changing
 * it here alone would send them to different files.
 */
const DATA = 'data/dataset.csv';
/**
 * For a file that is already a proper CSV, so the AI copies and does not convert. The brief and
 * the chips use this same object, which keeps the quoted sentence and the button in step. It asks
 * for two things because the checks do: copying satisfies those on the file, but the one for the
 * page section stays failed until the table is shown. A copy also leaves the student's own file in
 * place, which the guidance demands.
 */
const TAKE_CSV = {
  ko: `data 폴더에 넣은 CSV 파일을 ${DATA}로 복사하고 페이지에 보여 줘`,
  en: `Copy the CSV file I put in the data folder to ${DATA} and show it on the page`,
};
/**
 * For spreadsheets and garbled text, where a plain copy would carry the wrong format or encoding
 * along. The failure message of the rows check quotes this sentence and not the copying one, since
 * it still fits when the file turns out not to be a comma-separated one. Conversion has to start
 * from the file as first downloaded: once unreadable bytes have been saved as replacement
 * characters, the original letters are gone, which is why the brief and the message of the
 * readability check both name that file.
 */
const CONVERT = {
  ko: `data 폴더에 넣은 파일을 UTF-8 CSV로 바꿔 ${DATA}로 저장하고 페이지에 보여 줘`,
  en: `Turn the file I put in the data folder into a UTF-8 CSV, save it as ${DATA} and show it on the page`,
};
/**
 * Ends in a colon because the student adds a file name from the list in the brief; sent as it
 * stands, it doesn't say which file to copy. The names in that list therefore have to match the
 * files in data/samples exactly. The number four is written out in the brief and in the failure
 * message of the rows check, so adding or removing a sample means changing the list and those
 * counts together. The samples are made up, and the guidance has the page section say so.
 */
const TAKE_SAMPLE = {
  ko: `data/samples에서 이 파일을 ${DATA}로 복사하고 페이지에 보여 줘:`,
  en: `Copy this file from data/samples to ${DATA} and show it on the page:`,
};

/**
 * GROWING_PAGE is spread first so that keys written here win over keys of the same name in it. The
 * guidance divides the work: the AI converts, copies and counts, while the student chooses the
 * data and finds what is odd. For 500 rows the page shows the first 20 and the total, 500. The
 * section id in the guidance is the word passed to hasSection, and the placeholder repeats the
 * five bullets of the brief, so change these together. The constants must stay above this object,
 * which reads them while the module loads; a const read before its declaration throws.
 */
export const LAND_THE_DATA: Mission = {
  ...GROWING_PAGE,
  id: 'zp-5-land-the-data',
  hintPolicy: 'open',
  title: { ko: '5. 데이터 구해서 열어보기', en: '5. Get real data and open it' },
  context: zoltProject('land-the-data', 'public-csv'),
  targets: [
    { capabilityId: 'evidence.literacy', targetLevel: 4, weight: 'primary' },
    { capabilityId: 'workflow.tool', targetLevel: 3, weight: 'secondary' },
  ],
  summary: {
    ko: '내 질문에 답할 데이터를 구해서 열고, 무엇이 적혔는지 읽어요.',
    en: 'Get data that can answer your question, open it and read what’s in it.',
  },
  brief: text(
    [
      '지금까지 페이지의 숫자는 AI가 채운 거예요. 이제 데이터에서 온 숫자로 바꿔요.',
      'So far the AI filled in the numbers on your page. Now you bring in numbers that come from data.',
    ],
    BLANK,
    [
      '1. `question.md`에 적은 질문을 보고, 세 가지 방법 중 하나로 데이터를 가져와요. 어느 방법이든 괜찮아요.',
      '1. Look at your question in `question.md` and bring in data in one of these three ways. Any of them will do.',
    ],
    BLANK,
    [
      '**내려받은 CSV 파일이 있어요.** `data` 폴더에 넣고 이 문장을 보내요.',
      '**You downloaded a CSV file.** Put it in the `data` folder and send this.',
    ],
    BLANK,
    quoted(TAKE_CSV),
    BLANK,
    [
      '**엑셀 파일이거나 글자가 깨져 보여요.** 그래도 `data` 폴더에 넣고 이 문장을 보내요.',
      '**It’s a spreadsheet, or the text looks garbled.** Put it in the `data` folder all the same and send this.',
    ],
    BLANK,
    quoted(CONVERT),
    BLANK,
    [
      '**준비된 데이터를 쓸래요.** 아래 네 개 중 내 질문에 가까운 것을 고르고, 이 문장 뒤에 파일 이름을 적어 보내요.',
      '**You’d like to use ready-made data.** Choose the one of the four below that’s closest to your question, add its name after this sentence and send it.',
    ],
    BLANK,
    quoted(TAKE_SAMPLE),
    BLANK,
    [
      '2. **결과물 열기**를 누르고 표를 읽어요. 한 줄은 무엇 하나를 뜻하나요? 빈칸이나 이상한 값이 있나요? 언제 나온 데이터인가요?',
      '2. Press **Open my work** and read the table. What does one row stand for? Is anything blank or odd? How old is the data?',
    ],
    [
      '3. 이 글 끝의 답 칸에 다섯 줄을 적고 **저장**을 눌러요. 마지막 줄이 제일 중요해요.',
      '3. Write five lines in the answer box below and press **Save**. The last one matters most.',
    ],
    ['   - **이름, 낸 곳, 링크, 시기**', '   - **Name, publisher, link, date**'],
    [
      '   - **한 줄이 뜻하는 것**: 사고 한 건, 시설 한 곳, 하루, 측정소 한 곳…',
      '   - **One row is**: an accident, a place, a day, a station…',
    ],
    ['   - **사용할 칸 두세 개와 이유**', '   - **Two or three columns I’ll use, and why**'],
    [
      '   - **조심할 것**: 빈칸, 이상한 값, 오래된 것',
      '   - **What to watch out for**: what’s blank, odd or out of date',
    ],
    ['   - **이 데이터로는 알 수 없는 것**', '   - **What this data can’t tell you**'],
    BLANK,
    ['### 준비된 데이터', '### Ready-made data'],
    BLANK,
    [
      '- `seoul-air-quality-hourly-2025-03.csv`: 측정소 25곳의 시간별 미세먼지, 2025년 3월',
      '- `seoul-air-quality-hourly-2025-03.csv`: fine dust at 25 stations, hour by hour, March 2025',
    ],
    [
      '- `seoul-child-safety-zones-2026-06.csv`: 어린이보호구역의 구, 시설종류, 지정연도, 2026년 6월',
      '- `seoul-child-safety-zones-2026-06.csv`: child safety zones with district, kind of facility and year, June 2026',
    ],
    [
      '- `seoul-public-sports-facilities-2024.csv`: 공공체육시설의 구, 종목, 면적, 2024년 말',
      '- `seoul-public-sports-facilities-2024.csv`: public sports facilities with district, sport and floor area, end of 2024',
    ],
    [
      '- `seoul-library-usage-2018-2023.csv`: 공공도서관과 그 이용자, 책, 대출, 2023년까지',
      '- `seoul-library-usage-2018-2023.csv`: public libraries with their users, books and loans, up to 2023',
    ],
    BLANK,
    [
      '**이 네 개는 연습용으로 지어낸 데이터예요.** 서울특별시가 서울 열린데이터광장에 내는 데이터를 본떴어요. 도구를 만드는 연습에는 충분하지만, 실제 서울이 어떤지는 알 수 없어요. 출처에도 그렇게 적어요.',
      '**These four are made up for practice.** They stand in for datasets that the Seoul Metropolitan Government publishes on Seoul Open Data Plaza. They’re good enough to build a tool with, but they can’t tell you what the real Seoul is like. Say so when you name the source.',
    ],
    BLANK,
    ['### 직접 찾을 때', '### Finding your own'],
    BLANK,
    [
      '공공데이터포털, 국가통계포털, 서울 열린데이터광장에서 찾아봐요. **어디의 무엇인지**까지 써야 나와요.',
      'Try the Korean government’s public data portal (공공데이터포털), the national statistics portal (국가통계포털) or Seoul Open Data Plaza (서울 열린데이터광장). Say **where and what**, or you’ll find nothing.',
    ],
    BLANK,
    ['❌ 안전 데이터', '❌ safety data'],
    [
      '⭕ 서울 교통사고 위치 데이터, 측정소별 미세먼지 데이터',
      '⭕ locations of traffic accidents in Seoul, fine dust by station',
    ],
    BLANK,
    [
      '로그인하라고 하거나, 파일이 안 열리거나, 15분을 찾아도 없으면 준비된 데이터를 써요. 이번에 할 일은 잘 찾는 게 아니라 잘 읽는 거예요.',
      'If a site wants you to log in, the file won’t open or 15 minutes have gone by, use the ready-made data. This mission is about reading data, not about being good at finding it.',
    ],
    BLANK,
    ['### data 폴더에 파일 넣기', '### Putting a file in the data folder'],
    BLANK,
    [
      '**파일** 탭 맨 위의 폴더 그림을 누르면 내 프로젝트 폴더가 열려요. 그 안의 `data` 폴더에 파일을 넣어요. 프로젝트 메뉴에도 **폴더 열기**가 있는데, 그건 다른 폴더를 가져오는 버튼이니 누르지 않아요.',
      'The folder icon at the top of the **Files** tab opens your project’s folder. Put the file into `data` there. The project menu has an **Open folder** too, but that one brings in a different folder: leave it alone.',
    ],
    BLANK,
    ['### 표의 글자가 깨져 보이면', '### If the text in the table looks garbled'],
    BLANK,
    [
      '깨진 파일을 다시 저장해도 돌아오지 않아요. AI에게 처음 받은 파일을 cp949에서 UTF-8로 바꿔 달라고 해요.',
      'Saving the garbled file again won’t fix it. Ask the AI to convert the file you first downloaded from cp949 to UTF-8.',
    ],
  ),
  guidance: studioGuidance(
    5,
    text(
      [
        '이 미션에서 학생은 데이터를 구해서 열고, 무엇을 말해 주고 무엇을 말해 주지 않는지 읽습니다.',
        'In this mission the student gets data, opens it and reads what it tells and what it does not.',
      ],
      BLANK,
      [
        '데이터는 학생이 고르고, 질문에 맞는지도 학생이 판단합니다. 학생이 말하기 전에는 고르지 않습니다. 골라 달라고 하면 기준만 돌려줍니다: 내가 보려는 곳이 있나요, 시기가 맞나요, 필요한 칸이 있나요?',
        'The student chooses the data and judges whether it fits the question. Pick none before the student has spoken. Asked to pick, hand back the criteria only: does it cover my area, my period, the columns I need?',
      ],
      BLANK,
      [
        '데이터를 지어내지 않습니다. 학생이 넣은 파일이나 `data/samples`의 파일로만 일합니다. 쓸 수 있는 파일이 없으면 그렇게 말하고 `data/samples`를 알려 줍니다. 할 수 있는 일: 인코딩과 구분 기호 바꾸기(cp949, 엑셀, 탭으로 나눈 글을 UTF-8 쉼표 CSV로), 복사하기, 학생이 바라면 칸 이름을 읽기 쉽게 바꾸기. 결과는 `data/dataset.csv`입니다. 학생이 넣은 파일은 지우지 않습니다.',
        'Never invent data. Work only from the student’s file or a file of `data/samples`. Without a usable file say so and point to `data/samples`. You may convert encoding and delimiter (cp949, spreadsheets, tab-separated text into a UTF-8 comma-separated file), copy, and rename columns to readable words if the student wishes. The result is `data/dataset.csv`. Never delete the file that the student put in.',
      ],
      BLANK,
      [
        '`data/samples`의 파일은 연습용으로 지어낸 데이터이고, 서울특별시가 서울 열린데이터광장에 내는 데이터를 대신합니다. 실제 통계라고 말하지 않습니다. 쓴다면 구역에 "연습용으로 지어낸 데이터"라는 말, 원래 데이터의 이름과 낸 곳, 시기를 적습니다. 자세한 것은 `data/samples/README.md`에 있습니다.',
        'The files of `data/samples` are practice data, made up, and stand in for datasets that the Seoul Metropolitan Government publishes on Seoul Open Data Plaza. Never present them as real statistics. If one is used, the section says "made-up practice data" and names the dataset it stands for, its publisher and its date. `data/samples/README.md` has the details.',
      ],
      BLANK,
      [
        '페이지에 보여 달라고 하면 `data/dataset.csv`를 끝까지 읽고 "dry-run" 밑에 `id="data"`인 구역을 더합니다: 첫 20줄의 표, 전체 줄 수, 칸 이름, 빈 값의 수. 큰 파일은 명령으로 셉니다. 값은 HTML 안에 글자로 적습니다. 무엇이 이상한지, 무엇을 알 수 없는지는 말하지 않습니다. 그것은 학생이 찾습니다.',
        'Asked to show it on the page, read all of `data/dataset.csv` and add a section with `id="data"` below "dry-run": the first 20 rows as a table, the total row count, the column names and the number of missing values. Count a big file with a command. Write the values into the HTML as text. Do not say what is odd or what the data cannot tell: that is for the student to find.',
      ],
    ),
  ),
  answer: {
    file: FILE,
    label: { ko: '데이터 노트 (data-notes.md)', en: 'Notes on my data (data-notes.md)' },
    placeholder: text(
      ['이름, 낸 곳, 링크, 시기:', 'Name, publisher, link, date:'],
      ['한 줄이 뜻하는 것:', 'One row is:'],
      ['사용할 칸 두세 개와 이유:', 'Two or three columns I’ll use, and why:'],
      ['조심할 것:', 'What to watch out for:'],
      ['이 데이터로는 알 수 없는 것:', 'What this data can’t tell you:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '데이터는 여기서 가져오고, 읽은 것은 답 칸에 적어요',
      en: 'Data comes in here, your notes go in the answer box',
    },
    chips: [TAKE_CSV, CONVERT, TAKE_SAMPLE],
  },
  checks: [
    {
      id: 'zp-5-data-has-rows',
      capabilityId: 'evidence.literacy',
      type: 'file_state',
      target: DATA,
      pattern: String.raw`,[^,\n]*\n[^\n]*,`,
      name: { ko: '데이터 파일에 칸과 줄이 있나요?', en: 'The data file has columns and rows' },
      whenFailed: {
        ko: `${DATA}가 없거나, 쉼표로 나뉜 줄이 없어요. 데이터를 data 폴더에 넣고 채팅에 “${CONVERT.ko}”를 보내요. 데이터가 없으면 준비된 네 개 중에서 골라요.`,
        en: `${DATA} isn’t there, or it has no rows with commas. Put your data in the data folder and send “${CONVERT.en}” in the chat. No data of your own? Choose one of the four ready-made files.`,
      },
    },
    {
      id: 'zp-5-data-readable',
      capabilityId: 'evidence.literacy',
      type: 'file_state',
      target: DATA,
      // Looks only at the beginning: checks read the first MiB of the file, which may end in half a character.
      pattern: String.raw`(?<![\s\S])(?![\s\S]{0,65000}\uFFFD)[\s\S]`,
      name: { ko: '데이터 파일의 글자가 깨지지 않았나요?', en: 'The text in the data file can be read' },
      whenFailed: {
        ko: `${DATA}가 없거나 글자가 깨졌어요. AI에게 처음 받은 파일을 cp949에서 UTF-8로 바꿔 ${DATA}로 저장해 달라고 해요.`,
        en: `${DATA} isn’t there, or its text is garbled. Ask the AI to convert the file you first downloaded from cp949 to UTF-8 and save it as ${DATA}.`,
      },
    },
    isAnswered({
      id: 'zp-5-notes-not-empty',
      capabilityId: 'evidence.literacy',
      file: FILE,
      name: { ko: '데이터에서 읽은 것을 적었나요?', en: 'Your notes on the data are written' },
      whatToWrite: {
        ko: '페이지의 표를 읽고, 답 칸에 다섯 줄을 적은 다음 저장을 눌러요.',
        en: 'Read the table on the page, write your five lines in the answer box and press Save.',
      },
    }),
    hasSection('data', {
      id: 'zp-5-data-on-page',
      capabilityId: 'workflow.tool',
      name: { ko: '페이지에 데이터 구역이 있나요?', en: 'The page has a section for the data' },
      whenFailed: {
        ko: `데이터가 아직 페이지에 없어요. AI에게 ${DATA}를 읽고 페이지에 표로 보여 달라고 해요.`,
        en: `The data isn’t on the page yet. Ask the AI to read ${DATA} and show it on the page as a table.`,
      },
    }),
  ],
};
