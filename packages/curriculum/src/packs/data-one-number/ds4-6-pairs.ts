/*
 * Defines the mission in which a student looks at March’s columns in pairs, names what three
 * scatter plots show and removes any reason that slipped into the wording. A guess goes into the
 * answer file first, the drawing request turns it into a section with pictures, and the pin
 * request adds the finished sentences below them. The guidance keeps the AI from naming a
 * relation, so the sentences come from the student. The checks look for the saved file, the drawn
 * dots and the pinned note, and also for the section 'shape', which has to survive while the page
 * grows.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { EXAMPLE_INTRO, GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { statsData } from './context';
import { ds4Guidance } from './rules';
import { isKept, isPinned, PAGE, pinRequest } from './shared';

/**
 * Both the answer box and the not-empty check take the file from here, and the pin request is
 * built from it. DRAW, the guidance and the label spell the name out themselves, so renaming the
 * file means editing those texts in both languages as well.
 */
const FILE = 'pairs.md';
/**
 * Sent once the guess is saved, since the guidance has the AI stop and ask for a guess when the
 * file is empty. The text appears in the brief, as the first chip and in the failure message of
 * the scatter plot check. It asks for three plots without naming the columns: which column goes
 * across and which goes up is settled in the guidance alone.
 */
const DRAW = {
  ko: 'pairs.md의 짐작을 붙이고, 3월의 칸을 두 개씩 짝지어 산점도 세 장을 그려 줘',
  en: 'Pin my guess from pairs.md, then pair up March’s columns and draw three scatter plots',
};
/**
 * Goes out last, after the student has reread the sentences and saved again. The AI copies what
 * the file holds at that point, so a “because” that is still in it would land on the page. The
 * brief, the second chip and isPinned use the same value.
 */
const PIN = pinRequest(FILE);

/**
 * The column names stay Korean in the English text too, because they are the names in the data
 * file; the English words in brackets only explain them. One `circle` for each of March’s 31 days
 * gives 93 dots over the three pictures, and the check looks for that tag, so dots drawn with
 * another shape would not be found. The `title` on a dot lets the student name the day of an
 * outlying one. Lines, rings, mixed colours or telling headings would hint at the relation, which
 * the student is meant to put into words. Questions about it are therefore answered with a
 * question, while a dot’s date and values are given plainly.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 산점도 세 장을 보고 두 칸이 어떻게 움직이는지 자기 말로 적고, 그 말에 까닭이 섞이지 않았는지 살핍니다. 부탁은 두 번에 나누어 옵니다.',
    'In this mission the student looks at three scatter plots, says in their own words how two columns move, and checks those words for a reason mixed into them. The requests come in two steps.',
  ],
  BLANK,
  [
    '첫 번째 부탁, 그리기: 먼저 `pairs.md`를 읽습니다. 비어 있으면 미세먼지가 많은 날에 초미세먼지가 어땠을지 한 줄만 적고 저장해 달라고 한 번 말합니다. 짐작이 있으면 페이지 맨 끝에 "stat-pairs" 구역을 만들고 제목을 "두 칸씩 짝짓기"로 합니다. 맨 위에 작은 제목 "내 짐작"과 짐작 줄을 그대로 인용하고, `data/jongno-air-daily-202403.csv`로 산점도 세 장을 인라인 SVG로 그립니다.',
    'First request, drawing: read `pairs.md` first. If it is empty, ask once for one saved line that guesses what the finer dust was like on days with much fine dust. With a guess there, add the section "stat-pairs" at the end of the page with the heading "Two columns at a time". At its top stand the subheading "My guess" and the guess line, unchanged. Below them draw three scatter plots from `data/jongno-air-daily-202403.csv` as inline SVG:',
  ],
  [
    '① "그림 1": 가로 `미세먼지_PM10`, 세로 `초미세먼지_PM25`',
    '① "Picture 1": `미세먼지_PM10` (fine dust) across, `초미세먼지_PM25` (finer dust) up',
  ],
  [
    '② "그림 2": 가로 `이산화질소`, 세로 `오존`',
    '② "Picture 2": `이산화질소` (nitrogen dioxide) across, `오존` (ozone) up',
  ],
  [
    '③ "그림 3": 가로 `미세먼지_PM10`, 세로 `오존`',
    '③ "Picture 3": `미세먼지_PM10` (fine dust) across, `오존` (ozone) up',
  ],
  [
    '그림마다 하루에 `circle` 하나씩 31개이고, 점마다 `title`에 날짜와 두 값을 적습니다. 축에는 칸 이름과 단위, 고른 눈금이 있습니다. 모든 점은 색과 크기가 같습니다. 선을 긋거나 점을 묶지 않고, 제목은 "그림 1"처럼만 답니다.',
    'Each picture has 31 dots, one `circle` for each day, with a `title` that gives the date and both values. The axes carry the column’s name, its unit and even ticks. All dots have one colour and one size. Draw no line through them and no ring around them, and title the pictures only "Picture 1" and so on.',
  ],
  BLANK,
  [
    '두 칸이 같이 커지는지, 거꾸로 가는지, 상관이 없는지 말하지 않습니다. 물으면 왼쪽 점들과 오른쪽 점들의 높이가 어떤지 되묻습니다. 어떤 점의 날짜와 값은 사실로 답합니다. 학생의 문장에 까닭이 섞였는지도 짚어 주지 않습니다. 봐 달라고 하면, 그 문장의 어느 부분을 그림에서 볼 수 있는지 되묻습니다.',
    'Do not say whether two columns rise together, move against each other or have nothing to do with one another. When asked, ask back how high the dots on the left are and how high those on the right. Give a dot’s date and values as plain facts. Do not point out a reason mixed into the student’s sentence either: asked to look at it, ask back which part of the sentence can be seen in the picture.',
  ],
  [
    '두 번째 부탁, 붙이기: `pairs.md`를 다시 읽고 "stat-pairs" 맨 아래에 "내 메모"로 붙입니다.',
    'Second request, pinning: read `pairs.md` again and pin it under "My note" at the very bottom of "stat-pairs".',
  ],
);

/**
 * The five placeholder rows are the guess, one line for each picture and the outlying dot,
 * matching steps 2 and 5 of the brief. Step 6 comes before the pin request so that the sentences
 * are checked for reasons while they can still be changed, and the pinned note therefore counts
 * towards 'evidence.causality'. The drawing check wants '<svg' first and '<circle' after it: a
 * histogram made only of bars has no circle and doesn’t pass as a scatter plot. The book example
 * shows the form of an answer without giving away a reading of the air data. Replace it only with
 * another unrelated topic.
 */
export const PAIRS: Mission = {
  ...GROWING_PAGE,
  id: 'ds4-6-pairs',
  hintPolicy: 'guarded',
  title: { ko: '6. 두 칸씩 짝지어 보기', en: '6. Two columns at a time' },
  context: statsData('read-two-columns', 'jongno-air-daily-202403'),
  targets: [
    { capabilityId: 'evidence.eda', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evidence.causality', targetLevel: 2, weight: 'secondary' },
  ],
  summary: {
    ko: '두 칸씩 짝지은 점 그림 세 장을 보고, 내 말로 이름을 붙여요.',
    en: 'Look at three pictures that pair two columns and name each in your own words.',
  },
  brief: text(
    [
      '미세먼지가 많은 날에는 다른 칸의 값도 달랐을까요? 두 칸씩 짝지어 그림으로 봐요.',
      'On days with a lot of fine dust, were the other columns different too? Pair them up and look.',
    ],
    BLANK,
    [
      '1. **수업 보기**를 눌러요. 매점 기록에서 두 칸을 골라 점을 찍어 봐요.',
      '1. Press **Open lesson**. Pick two columns from a snack shop’s records and turn them into dots.',
    ],
    [
      '2. 미세먼지가 많은 날에는 초미세먼지도 많았을까요, 적었을까요, 상관없었을까요? 이 글 끝의 답 칸에 **짐작**을 한 줄 적고 **저장**을 눌러요.',
      '2. On days with a lot of fine dust, was there also more of the finer kind (PM2.5), or less, or did it make no difference? Write your **guess** on one line in the answer box below and press **Save**.',
    ],
    ['3. 채팅에 이 문장을 보내요.', '3. Send this in the chat.'],
    BLANK,
    quoted(DRAW),
    BLANK,
    [
      '4. **결과물 열기**를 눌러요. 점 하나가 하루이고, 가로 자리와 세로 자리가 그날의 두 값이에요. 이런 그림을 **산점도**라고 해요.',
      '4. Press **Open my work**. Each dot is one day. How far right and how high it sits are that day’s two values. This is called a **scatter plot**.',
    ],
    [
      '5. 답 칸에 네 줄을 더 적고 **저장**을 눌러요.',
      '5. Add four lines in the answer box and press **Save**.',
    ],
    [
      '   - **그림 1**, **그림 2**, **그림 3**: 오른쪽으로 갈수록 점들이 어떻게 되는지, 내 말로',
      '   - **Picture 1**, **Picture 2**, **Picture 3**: what happens to the dots as you go right, in your own words',
    ],
    [
      '   - **무리에서 떨어진 점**: 있다면 어느 그림의 며칠인지',
      '   - **Away from the crowd**: is there a dot like that? Which picture, and which day?',
    ],
    [
      '6. 내가 쓴 문장을 다시 읽어요. ‘~ 때문에’나 ‘~해서’가 섞였나요? 그림에서 볼 수 있는 것만 남기고 다시 **저장**해요.',
      '6. Reread your sentences. Did a “because” or a “makes” slip in? Keep only what you can see in the picture and **save** again.',
    ],
    ['7. 채팅에 이 문장을 보내요.', '7. Send this in the chat.'],
    BLANK,
    quoted(PIN),
    BLANK,
    ['## 함께 움직여도 까닭은 아니에요', '## Moving together doesn’t tell you why'],
    BLANK,
    [
      '아이스크림이 많이 팔린 날에는 물놀이장도 붐벼요. 그렇다고 아이스크림이 사람을 물놀이장으로 부른 건 아니에요. 점들은 함께 움직이는지만 보여 줘요. 왜 그런지는 알 수 없어요.',
      'On days when lots of ice cream is sold, the pool is crowded too. That doesn’t mean ice cream sends people to the pool. Dots show whether two things move together. They don’t say why.',
    ],
    BLANK,
    ['## 이렇게 써요', '## What an answer looks like'],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    ['> 그림 1: 책이 두꺼울수록 무거운 그림', '> Picture 1: the thicker the book, the heavier it is'],
    [
      '> 무리에서 떨어진 점: 그림 1의 사진책. 얇은데 무겁다',
      '> Away from the crowd: the photo book in picture 1, thin but heavy',
    ],
  ),
  guidance: ds4Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'stat-scatter',
  answer: {
    file: FILE,
    label: { ko: '그림 세 장의 이름 (pairs.md)', en: 'My names for three pictures (pairs.md)' },
    placeholder: text(
      ['짐작:', 'Guess:'],
      ['그림 1:', 'Picture 1:'],
      ['그림 2:', 'Picture 2:'],
      ['그림 3:', 'Picture 3:'],
      ['무리에서 떨어진 점:', 'Away from the crowd:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '짐작을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your guess in the answer box, then ask here',
    },
    chips: [DRAW, PIN],
  },
  checks: [
    isAnswered({
      id: 'ds4-6-pairs-not-empty',
      capabilityId: 'evidence.eda',
      file: FILE,
      name: { ko: '짐작이나 그림의 이름을 적었나요?', en: 'Your guess or your names are written down' },
      whatToWrite: {
        ko: '답 칸에 미세먼지가 많은 날에 초미세먼지가 어땠을지 짐작을 적고 저장을 눌러요.',
        en: 'In the answer box, write what you think the finer dust was like on days with a lot of fine dust. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds4-6-pairs-drawn',
      capabilityId: 'evidence.eda',
      pattern: PAGE.holdsInOrder('pairs', '<svg', '<circle'),
      name: { ko: '두 칸을 짝지은 산점도가 있나요?', en: 'A scatter plot of two columns is there' },
      whenFailed: {
        ko: `아직 산점도가 없어요. 짐작을 저장했으면 채팅에 “${DRAW.ko}”를 보내요.`,
        en: `There’s no scatter plot yet. Once your guess is saved, send “${DRAW.en}” in the chat.`,
      },
    },
    isPinned({
      id: 'ds4-6-note-pinned',
      capabilityId: 'evidence.causality',
      section: 'pairs',
      request: PIN,
      windowChars: 40_000, // three scatter plots with 31 dots each come before the note
    }),
    isKept({ id: 'ds4-6-shape-kept', capabilityId: 'evidence.statistics', section: 'shape' }),
  ],
};
