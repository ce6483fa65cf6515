import { isAnswered } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, paragraphs, quoted, text } from '../../form/text';
import { zoltProject } from './context';
import { EXAMPLE_INTRO, hasSection, PUBLISH_AGAIN, studioGuidance } from './shared';

const FILE = 'summary.md';
const SUM_UP = {
  ko: 'summary.md를 읽고 페이지 맨 아래에 id가 summary인 구역을 만들어 다섯 줄을 내가 쓴 그대로, 순서대로 넣어 줘. 새 페이지는 만들지 마',
  en: 'Read summary.md and add a section with the id summary at the very bottom of the page, with my five lines in their order, just as I wrote them. Don’t make a new page',
};

export const ONE_PAGE: Mission = {
  ...GROWING_PAGE,
  id: 'zp-12-one-page',
  hintPolicy: 'open',
  title: {
    ko: '12. 프로젝트 한 장으로 남기고, 링크 열기',
    en: '12. Leave it as one page, then open the link',
  },
  context: zoltProject('portfolio-page', 'public-csv', 'first-user'),
  targets: [
    { capabilityId: 'evidence.decision', targetLevel: 4, weight: 'primary' },
    { capabilityId: 'workflow.context', targetLevel: 4, weight: 'secondary' },
  ],
  summary: {
    ko: '프로젝트를 다섯 줄로 돌아보고, 링크 하나로 마무리해요.',
    en: 'Look back on your project in five lines and finish it as a single link.',
  },
  brief: paragraphs(
    text(
      ['# 링크 하나가 남아요', '# It all comes down to one link'],
      BLANK,
      [
        '선생님께 보내거나 발표할 때, 내가 옆에 없어도 이 링크만 보면 어떤 프로젝트인지 알 수 있어야 해요.',
        'When you send it to a teacher or show it in a talk, the link has to explain your project without you.',
      ],
      BLANK,
      [
        '1. 이 글 끝의 답 칸에 다섯 줄을 적고 **저장**을 눌러요.',
        '1. Write five lines in the answer box below and press **Save**.',
      ],
      [
        '   - **문제와 만든 것**: ‘___가 ___해서, ___를 만들었어요.’',
        '   - **The problem and what I made**: “___ had trouble with ___, so I made ___.”',
      ],
      [
        '   - **데이터로 알게 된 것과 바뀐 것**: ‘___였어요. 그래서 ___를 바꿨어요.’ 그래프와 `solution.md`의 끝을 다시 봐요.',
        '   - **What the data showed, and what changed**: “It showed ___, so I changed ___.” Look at your chart and the end of `solution.md` again.',
      ],
      [
        '   - **제일 어려웠던 것과 그때 한 일**: ‘___에서 막혀서, ___를 해 봤어요.’ 잘 안된 일도 좋아요.',
        '   - **The hardest part, and what I did**: “I got stuck on ___, so I tried ___.” It may be something that didn’t work out.',
      ],
      [
        '   - **내 진로나 관심과 관련된 점**: ‘이걸 하면서 ___에 관심이 생겼어요.’ 사람들이 제일 많이 읽는 줄이에요.',
        '   - **What it has to do with my plans or interests**: “Doing this got me interested in ___.” It’s the line people read most.',
      ],
      [
        '   - **다음에 확인할 질문**: 다짐 말고 질문을 써요. 물음표로 끝내요.',
        '   - **What I’ll check next**: a question, not a promise. End it with a question mark.',
      ],
      ['2. 채팅에 이 문장을 보내요.', '2. Send this in the chat.'],
      BLANK,
      quoted(SUM_UP),
      BLANK,
      [
        '3. **결과물 열기**를 누르고 맨 아래까지 읽어요. 이 다섯 줄도 공개돼요. 나만 보고 싶은 말이 있으면 답 칸에만 두고, AI에게 페이지에서 빼 달라고 해요.',
        '3. Press **Open my work** and read down to the bottom. These five lines go public too. If you want to keep something to yourself, leave it in the answer box and ask the AI to take it off the page.',
      ],
      [
        '4. 프로젝트 이름을 누르고 **링크로 공개**를 눌러요. 그리고 그 주소를 브라우저에서 열어요. 이걸로 프로젝트가 끝나요.',
        '4. Press your project’s name and then **Publish as a link**. Then open the address in a browser. That finishes your project.',
      ],
      BLANK,
      ['### 이렇게 써요', '### What it can look like'],
      BLANK,
      EXAMPLE_INTRO,
      BLANK,
      [
        '> 문제와 만든 것: 1학년이 좁은 골목에서 차를 피하느라 놀라서, 덜 위험한 길을 고르는 도구를 만들었어요.',
        '> The problem and what I made: First-years had to jump aside for cars in narrow streets, so I made a tool for choosing a safer way.',
      ],
      [
        '> 데이터로 알게 된 것과 바뀐 것: 사고는 집에 갈 때 더 많았어요. 그래서 규칙에 시간을 넣었어요.',
        '> What the data showed, and what changed: There were more accidents on the way home, so I put the time into the rule.',
      ],
      [
        '> 제일 어려웠던 것과 그때 한 일: 데이터의 글자가 다 깨져서, 파일이 어떻게 저장되는지 알아봤어요.',
        '> The hardest part, and what I did: All the text in my data was garbled, so I found out how files are saved.',
      ],
      [
        '> 내 진로나 관심과 관련된 점: 길을 설계하는 일에 관심이 생겼어요.',
        '> What it has to do with my plans or interests: Doing this got me interested in how streets are designed.',
      ],
      [
        '> 다음에 확인할 질문: 비 오는 날에는 위험한 길이 달라질까?',
        '> What I’ll check next: Do other streets get dangerous when it rains?',
      ],
      BLANK,
      ['### 무엇이 공개되나요', '### What goes public?'],
    ),
    PUBLISH_AGAIN,
  ),
  guidance: studioGuidance(
    12,
    text(
      [
        '이 미션에서 학생은 프로젝트를 다섯 줄로 돌아보고, 공개한 페이지 하나로 끝냅니다.',
        'In this mission the student looks back on the project in five lines and finishes it as one published page.',
      ],
      BLANK,
      [
        '다섯 줄은 학생의 돌아보기입니다. `summary.md`를 저장하기 전에는 요약을 쓰지 않고 문장을 다듬지 않습니다. 진로나 관심을 말하는 줄은 권하지도 않습니다. 무엇을 쓸지 물으면 학생이 쓴 `problem.md`, `analysis.md`, `solution.md`, `feedback.md`의 어디를 볼지만 알려 줍니다.',
        'The five lines are the student’s own reflection. Before `summary.md` is saved, write no summary and polish no sentence. Never suggest the line about plans or interests. Asked what to write, point only to where to look in the student’s own `problem.md`, `analysis.md`, `solution.md` and `feedback.md`.',
      ],
      BLANK,
      [
        '부탁하면 페이지 맨 아래에 `id="summary"`인 구역 하나를 더합니다. `portfolio.html` 같은 새 페이지는 만들지 않습니다. 데이터로 알게 된 것을 보여 줄 그래프는 "chart" 구역을 가리키거나 같은 SVG를 다시 씁니다. 새 데이터를 만들지 않습니다. 학생이 페이지에서 빼 달라고 한 줄은 뺍니다.',
        'On the request add one section with `id="summary"` at the very bottom of the page. Make no new page such as `portfolio.html`. For the chart behind what the data showed, point to the section "chart" or reuse the same SVG; make no new data. Leave out a line that the student wants off the page.',
      ],
    ),
  ),
  answer: {
    file: FILE,
    label: { ko: '프로젝트 한 장 (summary.md)', en: 'My project on one page (summary.md)' },
    placeholder: text(
      ['문제와 만든 것:', 'The problem and what I made:'],
      ['데이터로 알게 된 것과 바뀐 것:', 'What the data showed, and what changed:'],
      ['제일 어려웠던 것과 그때 한 일:', 'The hardest part, and what I did:'],
      ['내 진로나 관심과 관련된 점:', 'What it has to do with my plans or interests:'],
      ['다음에 확인할 질문: …?', 'What I’ll check next: …?'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '다섯 줄을 저장한 다음, 여기서 넣어 달라고 해요',
      en: 'Save your five lines first, then ask for them here',
    },
    chips: [
      SUM_UP,
      {
        ko: '내 답 칸 파일 중 무엇을 다시 읽으면 다섯 줄을 쓰기 좋을까?',
        en: 'Which of my answer files should I read again before I write the five lines?',
      },
    ],
  },
  checks: [
    isAnswered({
      id: 'zp-12-summary-not-empty',
      capabilityId: 'evidence.decision',
      file: FILE,
      name: { ko: '프로젝트를 돌아보는 글을 적었나요?', en: 'Your summary is written' },
      whatToWrite: {
        ko: '답 칸에 다섯 줄을 적고 저장을 눌러요.',
        en: 'Write your five lines in the answer box and press Save.',
      },
    }),
    {
      id: 'zp-12-next-question',
      capabilityId: 'evidence.decision',
      type: 'file_state',
      target: FILE,
      pattern: '[?？]',
      name: { ko: '다음에 확인할 질문이 있나요?', en: 'There’s a question to check next' },
      whenFailed: {
        ko: `${FILE}에 물음표가 없어요. 답 칸의 마지막 줄을 물음표로 끝나는 질문으로 쓰고 저장을 눌러요.`,
        en: `${FILE} has no question mark. Make the last line in the answer box a question that ends with one, and press Save.`,
      },
    },
    hasSection('summary', {
      id: 'zp-12-summary-on-page',
      capabilityId: 'workflow.context',
      name: { ko: '페이지에 돌아보는 글이 있나요?', en: 'Your summary is on the page' },
      whenFailed: {
        ko: `돌아보는 글이 아직 페이지에 없어요. 답 칸을 저장했으면 채팅에 “${SUM_UP.ko}”를 보내요.`,
        en: `Your summary isn’t on the page yet. Once your lines are saved, send “${SUM_UP.en}” in the chat.`,
      },
    }),
  ],
};
