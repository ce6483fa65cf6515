/*
 * Defines a mission in which the student takes chosen days out of the month, works out the mean
 * and the median again by hand, and then decides whether those days should really go. The answer
 * file grows in three saves: days and guess, the student's own sums, then comparison and decision.
 * The agent reads it before recounting and again before pinning. The new figures go into a section
 * of their own, while the first answer stays as it was, because the comparison needs the whole
 * month beside the reduced one. The checks therefore look at the new section and at what earlier
 * missions left on the page.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { EXAMPLE_INTRO, GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { statsData } from './context';
import { ds4Guidance } from './rules';
import { isKept, MARCH_TOTAL, PAGE, pinRequest } from './shared';

/**
 * The saved answer carries the chosen days to the agent, since RECOUNT names no dates itself. PIN
 * follows this constant; RECOUNT, the label and GUIDANCE contain the name as plain text and need
 * the same edit.
 */
const FILE = 'set-aside.md';
/**
 * Sent after the student's own sums are saved, so that there is something to compare. Its closing
 * words about the first answer matter: without them "work out again" could be taken as a request
 * to overwrite the old mean, and the `ds4-4-first-untouched` check would then miss the month's
 * total. The failure text for the new section quotes this sentence.
 */
const RECOUNT = {
  ko: 'set-aside.md에 적은 날을 빼고 평균과 중앙값을 다시 셈해서 보여 줘. 처음 답은 그대로 둬',
  en: 'Leave out the days in set-aside.md and work out the mean and the median again. Don’t touch the first answer',
};
/**
 * Last request of the mission, sent after the comparison and the decision are saved. GUIDANCE has
 * the agent read the file afresh at this point, so the note on the page includes the lines added
 * since the recount.
 */
const PIN = pinRequest(FILE);
/**
 * An optional question with a gap for the date. The first two missions put such questions off
 * until this one. Sent without a date, it leads the agent to ask which day is meant, and the reply
 * reports the event without calling it the cause of that day's value.
 */
const WHAT_HAPPENED = { ko: '3월 ○일에 무슨 일이 있었어?', en: 'What happened on ___ March?' };

/**
 * The agent holds back at each point where the student is to judge: it proposes no day, does not
 * say which value moved more, and when the student is stuck it points to numbers on the page
 * without giving the result. Missing sums are asked for once, and a repeated request goes ahead,
 * so nobody is locked out. "Set aside: none" is a valid outcome; the total and the 31 days then
 * stay as they are, and both columns of the table agree. If the two workings differ, they are
 * compared in the conversation and the page is left alone.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 뺄 날을 고르고, 빼기 전과 뺀 뒤의 평균과 중앙값을 직접 셈해 AI의 셈과 비교한 다음, 정말 뺄지 정합니다.',
    'In this mission the student chooses days to set aside, works out mean and median before and after by hand, compares them with the agent’s, and then decides whether to set the days aside at all.',
  ],
  BLANK,
  [
    '어느 날을 뺄지, 빼도 되는지 권하지 않고, 어느 날이 눈에 띈다고 말하지 않습니다. 어느 날에 무슨 일이 있었는지 물으면 공통 규칙의 문장으로만 답하고, 날짜 없이 "○일"을 그대로 보냈으면 며칠인지 묻습니다. 그 일이 그날 값의 까닭이라고 말하지 않습니다.',
    'Never suggest which day to set aside or whether it is fine to, and never say that a day stands out. Asked what happened on a day, answer only with the sentences of the common rules; if the date was left blank, ask which day. Never call such an event the reason for that day’s value.',
  ],
  [
    '학생이 셈하다 막히면 필요한 수만 페이지에서 짚어 줍니다: 모두 더한 수, 뺄 값, 남은 날수, 크기순 목록의 자리. 결과는 말하지 않습니다.',
    'If the student gets stuck with the arithmetic, point only to the numbers that it takes, as they stand on the page: the total, the value to take away, the days left, the place in the sorted list. Do not say the result.',
  ],
  BLANK,
  [
    '다시 셈해 달라고 하면 먼저 `set-aside.md`를 읽습니다. 비어 있으면 뺄 날과 짐작을 적고 저장해 달라고 한 번 말합니다. 학생이 셈한 수가 아직 없으면 먼저 셈해서 적어 달라고 한 번만 말하고, 다시 부탁하면 보여 줍니다. 페이지 맨 끝에 "stat-aside" 구역을 만들고 제목을 "빼고 다시 셈하기"로 합니다. 이 순서로 넣습니다.',
    'Asked to count again, read `set-aside.md` first. If it is empty, ask once for the days to set aside and a guess. If the student’s own sums are not there yet, ask for them once; asked again, go ahead. Add the section "stat-aside" at the end of the page with the heading "With days set aside". It holds, in this order:',
  ],
  [
    '① 작은 제목 "내 짐작"과 학생의 짐작 줄 그대로',
    '① the subheading "My guess" and the student’s guess line, unchanged',
  ],
  [
    '② "뺀 날: 3월 ○일(○㎍/㎥)"과 학생이 적은 까닭 그대로. 뺄 날이 없다고 적었으면 "뺀 날: 없음"',
    '② "Set aside: ___ March (___ µg/m³)" and the student’s reason, unchanged; "Set aside: none" if the student wrote that there are none',
  ],
  [
    '③ 평균과 중앙값을 "한 달 전체"와 "뺀 뒤"로 나란히 적은 표',
    '③ a table with the mean and the median, "the whole month" beside "after setting aside"',
  ],
  [
    '④ 뺀 뒤의 셈한 과정: 모두 더한 수 − 뺀 값, 남은 날수로 나눈 것, 몫 × 남은 날수로 되돌려 본 것, 남은 값을 작은 것부터 적은 목록과 가운데 자리',
    '④ the working after setting aside: the total minus what was taken out, divided by the days left, quotient × days left as the way back, and the remaining values from smallest to largest with the place of the middle',
  ],
  [
    '어느 값이 더 많이 바뀌었는지, 어느 쪽이 나은지 말하지 않습니다. 학생의 셈과 다르면 페이지에서 다른 곳을 고치지 않고, 두 셈의 과정을 대화에서 나란히 보여 줍니다.',
    'Do not say which value changed more or which is better. If the student’s sums differ, change nothing on the page for it: show the two workings side by side in the conversation.',
  ],
  BLANK,
  [
    '붙여 달라고 하면 `set-aside.md`를 다시 읽고 "stat-aside" 맨 아래에 "내 메모"로 붙입니다. 학생이 날을 빼기로 정했어도 "stat-first"와 다른 구역의 값은 그대로 둡니다.',
    'Asked to pin it, read `set-aside.md` again and pin it under "My note" at the very bottom of "stat-aside". Even when the student decides to set days aside, the values in "stat-first" and the other sections stay as they are.',
  ],
);

/**
 * The brief's rule for two values in the middle is needed as soon as one day goes: 30 values are
 * left, and the median is the mean of the 15th and 16th. With two days out, 29 are left and the
 * 15th is the middle again. The mean comes from the total minus the values taken out, divided by
 * the days left. That is why the check on the first answer looks for MARCH_TOTAL, the same
 * constant the first mission checks: if the agent replaced it with the reduced total, the student
 * would lose the starting point. The chosen days are free, so the check on the new section tests
 * its presence and no figures.
 */
export const SET_ASIDE: Mission = {
  ...GROWING_PAGE,
  id: 'ds4-4-set-aside',
  hintPolicy: 'guarded',
  title: { ko: '4. 며칠 빼고 다시 셈하기', en: '4. Set days aside, recount' },
  context: statsData('set-days-aside', 'jongno-air-daily-202403'),
  targets: [
    { capabilityId: 'evaluation', targetLevel: 3, weight: 'primary', face: 'eval.analysis' },
    { capabilityId: 'evidence.statistics', targetLevel: 3, weight: 'secondary' },
  ],
  summary: {
    ko: '뺄 날을 스스로 고르고, 평균과 중앙값을 직접 다시 셈해요.',
    en: 'Choose days to set aside, then work out the mean and the median again yourself.',
  },
  brief: text(
    [
      '눈에 걸리던 날을 빼면 평균과 중앙값은 어떻게 될까요? 직접 셈해 보고, 정말 뺄지도 정해요.',
      'What happens to the mean and the median when you leave out a day that caught your eye? Work it out, then decide whether it should really go.',
    ],
    BLANK,
    [
      '1. **결과물 열기**를 누르고 ‘줄 세우기’에서 빼 볼 날을 골라요. 하루여도, 며칠이어도 돼요. 그날이 궁금하면 날짜를 넣어 물어봐요.',
      '1. Press **Open my work** and choose what to leave out from “Lining them up”: one day or several. If you wonder about a day, put in its date and ask.',
    ],
    BLANK,
    quoted(WHAT_HAPPENED),
    BLANK,
    [
      '2. 이 글 끝의 답 칸에 두 줄을 적고 **저장**을 눌러요.',
      '2. Write two lines in the answer box below and press **Save**.',
    ],
    ['   - **뺄 날과 까닭**', '   - **Days to leave out, and why**'],
    [
      '   - **짐작**: 평균과 중앙값 중 어느 쪽이 더 많이 바뀔지',
      '   - **Guess**: which will change more, the mean or the median?',
    ],
    ['3. 페이지의 숫자로 직접 셈해요.', '3. Work it out from the numbers on the page.'],
    [
      '   - **평균**: ‘처음 답’의 모두 더한 수에서 뺄 값을 빼고, 남은 날수로 나눠요.',
      '   - **Mean**: take the value away from the total in “The first answer”, then divide by the days that are left.',
    ],
    [
      '   - **중앙값**: ‘줄 세우기’의 목록에서 그날을 지우고 한가운데를 다시 찾아요. 한가운데에 둘이 남으면 둘의 평균이에요.',
      '   - **Median**: skip that day in the list under “Lining them up” and find the middle again. If two are left in the middle, take their mean.',
    ],
    [
      '4. 답 칸에 **내 셈**을 한 줄 더 적어요. 뺀 뒤의 평균과 중앙값이에요. **저장**을 누르고 채팅에 이 문장을 보내요.',
      '4. Add a line with **my sums** in the answer box: the mean and the median without that day. Press **Save** and send this in the chat.',
    ],
    BLANK,
    quoted(RECOUNT),
    BLANK,
    [
      '5. AI의 셈과 비교해 보고, 답 칸에 두 줄을 더 적고 **저장**을 눌러요.',
      '5. Compare with the AI’s sums, add two more lines and press **Save**.',
    ],
    ['   - **AI의 셈과 비교하면**: 같은지 다른지', '   - **Compared with the AI’s sums**: the same or not'],
    ['   - **결정**: 그날을 정말 뺄지, 왜 그런지', '   - **Decision**: does the day really go, and why?'],
    ['6. 채팅에 이 문장을 보내요.', '6. Send this in the chat.'],
    BLANK,
    quoted(PIN),
    BLANK,
    ['## 빼는 데에도 까닭이 있어야 해요', '## Leaving something out takes a reason'],
    BLANK,
    [
      '마음에 안 드는 값을 지우면 답은 얼마든지 바꿀 수 있어요. 그래서 무엇을 왜 뺐는지 꼭 적어요. 안 빼기로 해도 좋은 결정이에요.',
      'If you drop every value you don’t like, you can get any answer you want. That’s why you write down what you left out and why. Keeping everything is a decision too.',
    ],
    BLANK,
    EXAMPLE_INTRO,
    BLANK,
    [
      '> 뺄 날과 까닭: 6월 3일. 저울이 고장 나서 수박이 0kg으로 적힌 날이라서',
      '> Days to leave out, and why: 3 June. The scales were broken and every melon weighed 0 kg',
    ],
    ['> 결정: 뺀다. 잘못 잰 값이니까', '> Decision: it goes, because it was measured wrong'],
  ),
  guidance: ds4Guidance(GUIDANCE.ko, GUIDANCE.en),
  answer: {
    file: FILE,
    label: { ko: '뺄 날과 내 셈 (set-aside.md)', en: 'Days to leave out, and my sums (set-aside.md)' },
    placeholder: text(
      ['뺄 날과 까닭:', 'Days to leave out, and why:'],
      ['짐작:', 'Guess:'],
      ['내 셈:', 'My sums:'],
      ['AI의 셈과 비교하면:', 'Compared with the AI’s sums:'],
      ['결정:', 'Decision:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '내 셈을 답 칸에 저장한 다음 여기서 부탁해요',
      en: 'Save your sums in the answer box, then ask here',
    },
    chips: [RECOUNT, PIN, WHAT_HAPPENED],
  },
  checks: [
    isAnswered({
      id: 'ds4-4-set-aside-not-empty',
      capabilityId: 'evaluation',
      file: FILE,
      name: { ko: '빼 볼 날을 적었나요?', en: 'The days to leave out are written down' },
      whatToWrite: {
        ko: '답 칸에 빼 볼 날과 까닭을 적고 저장을 눌러요.',
        en: 'In the answer box, write which days to try leaving out and why. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds4-4-aside-section',
      capabilityId: 'evidence.statistics',
      pattern: PAGE.has('aside'),
      name: { ko: '다시 셈한 것이 페이지에 있나요?', en: 'The new count is on the page' },
      whenFailed: {
        ko: `아직 없어요. 답 칸을 저장했으면 채팅에 “${RECOUNT.ko}”를 보내요.`,
        en: `It isn’t there yet. Once your answer is saved, send “${RECOUNT.en}” in the chat.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds4-4-first-untouched',
      capabilityId: 'workflow.prompt',
      pattern: PAGE.holds('first', MARCH_TOTAL),
      name: {
        ko: '처음 답에 한 달을 모두 더한 수가 그대로 있나요?',
        en: 'The first answer still has the total of the whole month',
      },
      whenFailed: {
        ko: '처음 답이 바뀌었어요. 비교하려면 그대로 있어야 해요. AI에게 처음 답을 한 달 전체로 셈했던 대로 되돌려 달라고 해요.',
        en: 'The first answer was changed, and you need it to compare. Ask the AI to bring it back with every day in it.',
      },
    },
    isKept({ id: 'ds4-4-middle-kept', capabilityId: 'evidence.literacy', section: 'middle' }),
  ],
};
