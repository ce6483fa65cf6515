/*
 * Defines the mission in which a student cuts a big question into two or three small ones and has
 * charts drawn for them from the dataset. The order matters: the questions are saved first, then
 * the drawing request goes to the AI, whose guidance forbids drawing before the questions exist.
 * The checks take the same path, from the written questions to the chart section and on to a
 * picture in it. They test text and markup and not whether the numbers are right, so the brief has
 * the student trace one number back to the CSV by hand.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { zoltProject } from './context';
import { EXAMPLE_INTRO, hasSection, sectionId, studioGuidance } from './shared';

/**
 * Links the student's half of the mission to the AI's half: the answer box writes the small
 * questions here, the first check reads them, and the AI takes from here what to draw. The drawing
 * request, the guidance and the label of the answer spell the name out instead of using this
 * constant, so a rename has to touch them too. The three placeholder lines match the three bullets
 * in the brief and the worked example, where the big question about accidents becomes one on the
 * hour, drawn as a line, and one on the street, drawn as bars.
 */
const FILE = 'analysis.md';
/**
 * Names both inputs, because the questions alone would leave the AI free to draw likely-looking
 * values. It works once the questions are saved; before that the guidance tells the AI to draw
 * nothing, which is why the prompt placeholder and the failure message of the section check both
 * mention saving first. That message quotes this same object, so the student reads the same words
 * in the brief, on the chip and after a failed check. The second chip serves the step after it,
 * asking where in the CSV a number on a chart comes from.
 */
const DRAW = {
  ko: 'analysis.md의 질문을 읽고 data/dataset.csv의 값으로 그래프를 그려 줘',
  en: 'Read the questions in analysis.md and draw charts from the values in data/dataset.csv',
};

/**
 * The last check joins the fragment from sectionId to an opening svg tag with at most 4000
 * characters between them, line breaks included. With 300 characters of heading and text in
 * between it passes; with 4500 it fails. Hence the guidance puts the first chart directly under
 * the heading and wants ranked lists and number cards as SVG too, since a page with nothing but
 * HTML cards would not match. String.raw keeps the backslashes of the character classes, which a
 * plain template would drop. ON_PAGE is spread first, so the id, pattern and texts given here win.
 */
export const ASK_AND_DRAW: Mission = {
  ...GROWING_PAGE,
  id: 'zp-6-ask-and-draw',
  hintPolicy: 'guarded',
  title: {
    ko: '6. 분석 질문 쪼개고, 그래프로 답 보기',
    en: '6. Break the question down, then draw the answer',
  },
  context: zoltProject('ask-and-draw', 'public-csv'),
  targets: [
    { capabilityId: 'evidence.eda', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evidence.statistics', targetLevel: 3, weight: 'secondary' },
  ],
  summary: {
    ko: '큰 질문을 작은 질문으로 나누고, 하나씩 그래프로 그려 봐요.',
    en: 'Break your big question into small ones and draw a chart for each.',
  },
  brief: text(
    [
      '데이터가 있으니 이제 물어볼 수 있어요. 그런데 큰 질문은 그래프 하나에 다 안 들어가요.',
      'You have data, so you can ask it things. But a big question doesn’t fit into one chart.',
    ],
    BLANK,
    [
      '1. **수업 보기**를 누르고 같은 데이터를 네 가지 그림으로 바꿔 봐요. 무엇이 바로 보이나요?',
      '1. Press **Open lesson** and switch the same data between four pictures. What does each one show at a glance?',
    ],
    [
      '2. `question.md`의 질문을 작은 질문 두세 개로 나눠요. 이 글 끝의 답 칸에 세 줄을 적고 **저장**을 눌러요.',
      '2. Break your question from `question.md` into two or three small ones. Write three lines in the answer box below and press **Save**.',
    ],
    ['   - **큰 질문**', '   - **The big question**'],
    ['   - **작은 질문 두세 개**', '   - **Two or three small questions**'],
    ['   - **질문마다 쓸 그림**', '   - **A picture for each**'],
    ['3. 채팅에 이 문장을 보내요.', '3. Send this in the chat.'],
    BLANK,
    quoted(DRAW),
    BLANK,
    ['4. **결과물 열기**를 누르고 확인해요.', '4. Press **Open my work** and check.'],
    [
      '   ☐ 작은 질문은 모두 이 데이터로 답할 수 있어요.',
      '   ☐ This data can answer each of your small questions.',
    ],
    ['   ☐ 그래프마다 제목, 축 이름, 단위가 있어요.', '   ☐ Every chart has a title, named axes and units.'],
    [
      '   ☐ 그래프의 숫자 하나를 `data/dataset.csv`에서 직접 찾았어요.',
      '   ☐ You took one number off a chart and found it in `data/dataset.csv` yourself.',
    ],
    [
      '   파일이 커서 **파일** 탭에서 안 열리면 **폴더에서 보기**를 누르고, 표 프로그램이나 메모장으로 열어요.',
      '   Too large for the **Files** tab? Press **Show in folder** and open it with a spreadsheet or text editor.',
    ],
    ['   ☐ 그래프만 봐도 답을 읽을 수 있어요.', '   ☐ You can read the answer straight off the chart.'],
    BLANK,
    [
      '세 번째는 꼭 해 봐요. AI가 파일을 열지 않고 그럴듯한 숫자로 그려도 검사는 통과해요. 그걸 잡아낼 수 있는 사람은 나뿐이에요.',
      'Don’t skip the third one. If the AI draws likely-looking numbers without opening the file, the checks still pass. Only you can catch that.',
    ],
    BLANK,
    ['### 작은 질문은 이런 거예요', '### What small questions look like'],
    BLANK,
    ['- 어디가 제일 많을까?', '- Which place has the most?'],
    ['- 언제 제일 많을까?', '- Which time has the most?'],
    ['- 어떤 종류가 제일 흔할까?', '- Which kind is most common?'],
    [
      '- 크기나 사람 수에 비해 적은 곳은 어디일까?',
      '- Which place has fewer than you’d expect for its size or population?',
    ],
    ['- 시간이 지나면서 늘었을까, 줄었을까?', '- Did it rise or fall over time?'],
    BLANK,
    ['### 질문에 맞는 그림', '### A picture that fits'],
    BLANK,
    ['- 크기를 비교할 때: 막대그래프', '- To compare sizes: bars'],
    ['- 시간에 따라 바뀔 때: 선그래프', '- To show change over time: a line'],
    ['- 위에서 몇 개만 볼 때: 순위 목록', '- For the top few: a ranked list'],
    ['- 숫자 하나면 될 때: 큰 숫자 카드', '- When one number says it: a card with that number'],
    BLANK,
    [
      '지도는 쓰지 않아요. 학교 인터넷에서는 지도가 안 뜰 때가 많아요. 장소마다 막대를 그리거나 순위 목록을 만들어요.',
      'No maps: on school networks they often don’t load. Draw a bar for each place, or a ranked list.',
    ],
    BLANK,
    ['### 이렇게 써요', '### What it can look like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    [
      '> 큰 질문: 우리 구에서 걷다가 난 사고는 아침과 오후 중 언제 더 많을까?',
      '> The big question: In my district, are there more pedestrian accidents in the morning or in the afternoon?',
    ],
    [
      '> 작은 질문 두세 개: 몇 시에 제일 많을까? 어느 길에서 제일 많을까?',
      '> Two or three small questions: Which hour has the most? Which street has the most?',
    ],
    ['> 질문마다 쓸 그림: 선그래프, 막대그래프', '> A picture for each: a line, bars'],
  ),
  guidance: studioGuidance(
    6,
    text(
      [
        '이 미션에서 학생은 큰 질문을 데이터가 한 번에 답할 수 있는 작은 질문으로 나누고, 그래프로 답을 봅니다.',
        'In this mission the student cuts a big question into small ones that the data can answer in one go, and sees the answers as charts.',
      ],
      BLANK,
      [
        '나누는 일은 학생이 합니다. `analysis.md`에 질문이 있기 전에는 아무것도 그리지 않습니다. 무엇을 그릴지 물으면 골라 주지 않고, 학생의 질문을 이 데이터로 답할 수 있는지 함께 확인합니다.',
        'Cutting it down is the student’s work. Draw nothing before `analysis.md` holds questions. Asked what to chart, do not choose: check with the student whether this data can answer their question.',
      ],
      BLANK,
      [
        '그릴 때는 `data/dataset.csv`를 열어 끝까지 읽고, 거기서 계산한 값만 씁니다. 큰 파일은 명령으로 계산합니다. 지어내거나 어림하지 않습니다. 칸이 비었거나 줄이 너무 적으면 그럴듯한 그림으로 덮지 말고 학생에게 말합니다.',
        'When drawing, open `data/dataset.csv`, read all of it and use only values computed from it; compute a big file with a command. Never invent or estimate. If a column is empty or there are too few rows, tell the student instead of covering it with a likely-looking picture.',
      ],
      BLANK,
      [
        '"data" 밑에 `id="chart"`인 구역을 더하고 그래프를 한 개에서 세 개 넣습니다. 그래프마다 제목, 축 이름, 단위가 있습니다. 첫 그래프는 구역 제목 바로 밑에 둡니다. 순위 목록과 숫자 카드도 SVG로 그립니다. 그래프가 무엇을 뜻하는지 해석하지 않습니다. 그것은 다음 미션입니다.',
        'Below "data" add a section with `id="chart"` and one to three charts, each with a title, axis names and units. The first one stands directly under the section’s heading. Draw ranked lists and number cards as SVG too. Do not interpret what a chart means: that is the next mission.',
      ],
    ),
  ),
  lesson: 'insight-ladder',
  answer: {
    file: FILE,
    label: { ko: '나눈 질문 (analysis.md)', en: 'My questions, broken down (analysis.md)' },
    placeholder: text(
      ['큰 질문:', 'The big question:'],
      ['작은 질문 두세 개:', 'Two or three small questions:'],
      ['질문마다 쓸 그림:', 'A picture for each:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '질문을 저장한 다음, 여기서 그려 달라고 해요',
      en: 'Save your questions first, then ask for charts here',
    },
    chips: [
      DRAW,
      {
        ko: '그래프의 숫자 하나를 골라, data/dataset.csv의 어디서 나왔는지 보여 줘',
        en: 'Pick one number from a chart and show me where in data/dataset.csv it comes from',
      },
    ],
  },
  checks: [
    isAnswered({
      id: 'zp-6-analysis-not-empty',
      capabilityId: 'evidence.statistics',
      file: FILE,
      name: { ko: '나눈 질문을 적었나요?', en: 'Your small questions are written down' },
      whatToWrite: {
        ko: '답 칸에 큰 질문과 작은 질문을 적고 저장을 눌러요.',
        en: 'Write your big question and the small ones in the answer box and press Save.',
      },
    }),
    hasSection('chart', {
      id: 'zp-6-chart-section',
      capabilityId: 'evidence.eda',
      name: { ko: '페이지에 그래프 구역이 있나요?', en: 'The page has a section for charts' },
      whenFailed: {
        ko: `그래프 구역이 아직 없어요. 질문을 저장했으면 채팅에 “${DRAW.ko}”를 보내요.`,
        en: `There’s no section for charts yet. Once your questions are saved, send “${DRAW.en}” in the chat.`,
      },
    }),
    {
      ...ON_PAGE,
      id: 'zp-6-chart-drawn',
      capabilityId: 'evidence.eda',
      pattern: String.raw`${sectionId('chart')}[\s\S]{0,4000}?<svg`,
      name: { ko: '그 구역에 그림이 있나요?', en: 'There’s a picture in that section' },
      whenFailed: {
        ko: '그래프 구역에 그림이 없어요. AI에게 그래프를 그 구역의 제목 바로 밑에 인라인 SVG로 그려 달라고 해요.',
        en: 'The section has no picture. Ask the AI to draw the chart as inline SVG, right under that section’s heading.',
      },
    },
  ],
};
