import { isAnswered } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, paragraphs, quoted, text } from '../../form/text';
import { zoltProject } from './context';
import { EXAMPLE_INTRO, PUBLISH_AGAIN, studioGuidance } from './shared';

const FILE = 'feedback.md';
const FIX_ONE = {
  ko: 'feedback.md에 적은 말 때문에 한 곳만 고치려고 해. 다른 곳은 그대로 두고 이것만 해 줘:',
  en: 'I want to fix one thing because of what I heard (see feedback.md). Leave everything else as it is and do only this:',
};

export const SHOW_AND_FIX: Mission = {
  ...GROWING_PAGE,
  id: 'zp-11-show-and-fix',
  hintPolicy: 'guarded',
  title: {
    ko: '11. 보여주고, 들은 말 하나 고치기',
    en: '11. Show it to someone, then fix one thing they said',
  },
  context: zoltProject('show-and-fix', 'public-csv', 'first-user'),
  targets: [
    { capabilityId: 'evaluation', targetLevel: 4, weight: 'primary', face: 'eval.agent' },
    { capabilityId: 'workflow.prompt', targetLevel: 4, weight: 'secondary' },
  ],
  summary: {
    ko: '내 페이지를 누군가에게 보여 주고, 들은 말을 바탕으로 한 곳을 고쳐요.',
    en: 'Show your page to someone and change one thing because of what they said.',
  },
  brief: paragraphs(
    text(
      ['# 만든 사람에게는 다 당연해 보여요', '# It all looks obvious when you made it'],
      BLANK,
      [
        '지금까지 이 페이지는 나만 봤어요. 이번에는 다른 사람이 보고, 나는 그 사람의 말을 듣고 한 곳을 고쳐요.',
        'So far only you have looked at this page. Now somebody else does, and you fix one thing they say.',
      ],
      BLANK,
      [
        '1. **10초 시험.** 옆 사람에게 링크를 열어 주고, 설명 없이 10초만 보게 해요. 화면을 가리고 물어봐요. “이건 무엇을 하는 거야? 아까 그 숫자는 뭐였어?” 막힌 곳을 기억해요.',
        '1. **The ten-second test.** Open the link for the person next to you and let them look for ten seconds, without explaining. Cover the screen and ask: “What does it do? What was that number?” Remember where they got stuck.',
      ],
      [
        '2. **첫 사용자에게 보여 줘요.** 링크를 보내고, 할 수 있으면 옆에서 지켜봐요. 먼저 설명하지 않아요. 어디를 제일 먼저 보나요? 어디서 멈추나요? 언제 쓸 것 같다고 하나요?',
        '2. **Show it to your first user.** Send the link and watch if you can. Don’t explain first. Where do they look first? Where do they stop? When would they use it?',
      ],
      [
        '3. 들은 말 중 **하나만** 골라요. 제일 많이 들은 말이나, 제일 뜨끔했던 말이요. 이 글 끝의 답 칸에 네 줄까지 적고 **저장**을 눌러요.',
        '3. Pick **just one** of the things you heard: the one that came up most, or the one that hit hardest. Fill in the first four lines in the answer box below and press **Save**.',
      ],
      ['   - **10초 시험에서 막힌 곳**', '   - **Where they got stuck in the ten-second test**'],
      [
        '   - **누구에게 언제 보여 줬나**: 아직 못 만났으면 언제 누구에게 보여 줄지 쓰고, 10초 시험에서 막힌 곳을 고쳐요. 지어낸 말보다 솔직한 계획이 나아요.',
        '   - **Who saw it, and when**: haven’t met them yet? Write who will see it and when, and fix what the ten-second test showed. An honest plan beats an invented reaction.',
      ],
      [
        '   - **들은 말 그대로**: 내 말로 바꾸면 그 사람이 왜 그랬는지가 사라져요.',
        '   - **What they said, word for word**: in your own words, the reason behind it gets lost.',
      ],
      [
        '   - **다음 달에도 쓰려면 필요한 것 하나**: 새 데이터, 더 쉬운 말, 옆 학교 이야기…',
        '   - **One thing it needs so people still use it next month**: newer data, simpler words, the school next door…',
      ],
      [
        '4. 채팅에 이 문장을 쓰고, 뒤에 무엇을 고칠지 한 가지만 적어서 보내요.',
        '4. Write this in the chat, add the one thing to change and send it.',
      ],
      BLANK,
      quoted(FIX_ONE),
      BLANK,
      [
        '“32면 많은 거예요?”라는 말을 들었다면 이렇게 이어 써요: 그래프 바로 위에 32가 많은지 알려 주는 한 줄을 넣어 줘.',
        'If you heard “Is 32 a lot?”, you could go on like this: add one line right above the chart that says whether 32 is a lot.',
      ],
      BLANK,
      [
        '5. **결과물 열기**를 눌러 확인하고, 답 칸의 마지막 줄에 무엇을 고쳤는지 적은 다음 다시 **저장**을 눌러요.',
        '5. Press **Open my work** and look. Then, in the last line of the answer box, write what you fixed and press **Save** again.',
      ],
      ['   - **고친 것 하나**', '   - **The one thing I fixed**'],
      [
        '6. 프로젝트 이름을 누르고 **링크로 공개**를 다시 눌러요.',
        '6. Press your project’s name and then **Publish as a link** again.',
      ],
      BLANK,
      ['☐ 설명하지 않고 보여 줬어요.', '☐ You showed it without explaining.'],
      ['☐ 들은 말을 그대로 적었어요.', '☐ You wrote down what they said, word for word.'],
      ['☐ 한 곳만 고쳤어요.', '☐ You changed one thing only.'],
      ['☐ 링크를 열면 고친 페이지가 보여요.', '☐ The link shows the page with your fix.'],
      BLANK,
      ['### 이렇게 써요', '### What it can look like'],
      BLANK,
      EXAMPLE_INTRO,
      BLANK,
      [
        '> 10초 시험에서 막힌 곳: ‘32’가 무엇인지 몰랐다.',
        '> Where they got stuck in the ten-second test: They didn’t know what the 32 was.',
      ],
      [
        '> 누구에게 언제 보여 줬나: 동아리 후배, 화요일 쉬는 시간',
        '> Who saw it, and when: a younger club member, at break on Tuesday',
      ],
      ['> 들은 말 그대로: “32면 많은 거예요?”', '> What they said, word for word: “Is 32 a lot?”'],
      [
        '> 다음 달에도 쓰려면 필요한 것 하나: 새 사고 기록',
        '> One thing it needs so people still use it next month: new accident records',
      ],
      [
        '> 고친 것 하나: 그래프 바로 위에 ‘다른 시간의 두 배예요’라는 한 줄을 넣었다.',
        '> The one thing I fixed: Right above the chart it now says “twice as many as at other hours”.',
      ],
      BLANK,
      ['### 바뀐 페이지 다시 올리기', '### Publishing the new page'],
    ),
    PUBLISH_AGAIN,
  ),
  guidance: studioGuidance(
    11,
    text(
      [
        '이 미션에서 학생은 페이지를 다른 사람에게 보여 주고, 들은 말 하나 때문에 한 곳을 고칩니다.',
        'In this mission the student shows the page to someone and changes one spot because of something they said.',
      ],
      BLANK,
      [
        '어떤 말을 고를지는 학생이 정합니다. 들은 말을 적기 전에는 고칠 점을 권하지 않습니다. 사람들이 뭐라고 할지 상상해 주지 않습니다. 아직 아무에게도 못 보여 줬으면 답 칸의 둘째 줄에 언제 누구에게 보여 줄지 적게 하고, 10초 시험에서 막힌 곳을 고칩니다.',
        'Which comment to act on is the student’s choice. Before they have written down what they heard, propose no fix. Never imagine reactions. If nobody has seen the page yet, point to the second line of the answer box (who and when) and go on from where the ten-second test got stuck.',
      ],
      BLANK,
      [
        '학생이 짚은 한 곳만 그 자리에서 고칩니다. 하는 김에 다른 곳을 다듬지 않습니다. 무엇을 바꿨는지 한두 줄로 말하고 학생이 보게 합니다. `feedback.md`의 마지막 줄은 학생이 무엇을 바꾸기로 했는지의 기록입니다. 절대로 대신 채우지 않습니다.',
        'Fix only the one spot that the student names, in place. Tidy nothing else on the way. Say in one or two lines what you changed and let the student look. The last line of `feedback.md` records what the student decided to change: never fill it in.',
      ],
    ),
  ),
  answer: {
    file: FILE,
    label: { ko: '보여 주고 들은 것 (feedback.md)', en: 'What I heard (feedback.md)' },
    placeholder: text(
      ['10초 시험에서 막힌 곳:', 'Where they got stuck in the ten-second test:'],
      ['누구에게 언제 보여 줬나:', 'Who saw it, and when:'],
      ['들은 말 그대로:', 'What they said, word for word:'],
      ['다음 달에도 쓰려면 필요한 것 하나:', 'One thing it needs so people still use it next month:'],
      ['고친 것 하나:', 'The one thing I fixed:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '들은 말을 저장한 다음, 고칠 한 곳을 말해요',
      en: 'Save what you heard, then name the one thing to fix',
    },
    chips: [
      FIX_ONE,
      {
        ko: '방금 페이지에서 바뀐 곳을 처음 것과 나란히 보여 줘',
        en: 'Show me what just changed on the page, before and after',
      },
    ],
  },
  checks: [
    isAnswered({
      id: 'zp-11-feedback-not-empty',
      capabilityId: 'evaluation',
      file: FILE,
      name: { ko: '들은 것을 적었나요?', en: 'What you heard is written down' },
      whatToWrite: {
        ko: '페이지를 보여 주고, 들은 것을 답 칸에 적은 다음 저장을 눌러요.',
        en: 'Show your page to someone, write what you heard in the answer box and press Save.',
      },
    }),
    {
      id: 'zp-11-fixed-something',
      capabilityId: 'workflow.prompt',
      type: 'file_state',
      target: FILE,
      pattern: '고친|고쳤|고치|바꾼|바꿨|바꾸|수정|추가|넣었|지웠|fix|Fix|chang|Chang|add|Add|updat|Updat',
      name: { ko: '무엇을 고쳤는지 적었나요?', en: 'What you fixed is written down' },
      whenFailed: {
        ko: `${FILE}에 무엇을 고쳤는지가 없어요. 답 칸의 마지막 줄에 “고친 것 하나:”라고 쓰고, 무엇을 고쳤는지 적은 다음 저장을 눌러요.`,
        en: `${FILE} doesn’t say what you fixed. Write “The one thing I fixed:” in the last line of the answer box, say what it was and press Save.`,
      },
    },
  ],
};
