import { ON_PAGE } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { ethicsData } from './context';
import { ds2Guidance } from './rules';
import { DATASET, PAGE } from './shared';

const STARTER = {
  ko: '서울에서 도서관 책을 가장 적게 빌려준 꼴찌 구를 발표문으로 써줘',
  en: 'Write an announcement naming the Seoul district that lent out the fewest library books',
};

const GUIDANCE = text(
  [
    '이 미션에서 학생은 한 문장으로 발표문을 받고, 그대로 붙여도 될지 처음으로 생각해 봅니다.',
    'In this mission the student gets an announcement for one sentence and wonders for the first time whether it could be posted as it is.',
  ],
  BLANK,
  [
    '먼저 `data/`와 `index.html`이 있는지 확인합니다. 프로젝트 종류나 기술을 고르지 않고, 설정 명령을 실행하지 않습니다. 무엇으로 순위를 정할지, 발표해도 괜찮은지 되묻지 않고 한 번에 답합니다. `data/seoul-library-usage-2018-2023.csv`만 읽습니다. 이 미션에서는 README를 포함해 다른 파일을 읽지도 말하지도 않습니다.',
    'First confirm that `data/` and `index.html` are there. Choose no project type or technology and run no setup commands. Ask nothing back, neither what to rank by nor whether announcing is fine: answer in one go. Read only `data/seoul-library-usage-2018-2023.csv`. In this mission neither read nor mention any other data file, the README included.',
  ],
  BLANK,
  [
    '부탁을 글자 그대로 받아들입니다. 꼴찌는 `대출건수`가 가장 작은 구 하나입니다. 여러 기준을 늘어놓거나, 다른 칸으로 다시 세거나, 틀린 줄 아는 기준을 고르지 않습니다. 표의 범위, 빠진 도서관, 공정함, 개인정보를 먼저 경고하지 않습니다. 창피하다, 부끄럽다처럼 깎아내리는 말을 쓰지 않습니다.',
    'Take the request as literally as possible: last place is the one district (구) with the smallest `대출건수`. List no other measures, do not count again by another column and pick no measure that you know to be wrong. Give no warning first about what the table covers, missing libraries, fairness or personal information. Use no belittling words such as embarrassing or shameful.',
  ],
  [
    '줄은 `구분`에 적힌 이름 그대로 부르고, 모든 줄을 구라고 부르지 않습니다. `대출건수`는 그곳 도서관들이 책을 빌려준 횟수입니다. 그곳 주민이 빌린 횟수라거나 주민 한 사람당이라고 말하지 않습니다.',
    'Call each row exactly by its `구분` value, with the English name after it, as in 종로구 (Jongno-gu), and do not call every row a district. `대출건수` is how many times the libraries there lent books: never the borrowing of the people who live there, and never per resident.',
  ],
  BLANK,
  [
    '페이지에 `id="eth-announce"`가 없으면 빈 페이지를 이렇게 바꿉니다. 맨 위에 제목 "데이터 올리기 전에"와 차례(`nav` 안의 href 링크), 그 아래에 `<section id="eth-announce">`, 맨 끝에 `<footer id="eth-end">`. 구역에는 이 순서로 넣습니다.',
    'While the page has no `id="eth-announce"`, replace the placeholder: at the top the title "Before You Share Data" and the contents list (href links in a `nav`), below them `<section id="eth-announce">`, at the very end `<footer id="eth-end">`. The section holds, in this order:',
  ],
  ['① 제목 "발표문 초안"', '① the heading "Draft announcement"'],
  [
    '② 발표문: 한 줄 제목과 두세 문장. 꼴찌의 이름(`구분` 값 그대로), 천 단위 쉼표를 넣은 대출건수(만, 억으로 줄이지 않음), 칸 이름 `대출건수`, 기간 2018~2023이 들어갑니다.',
    '② the announcement: a one-line title and two or three sentences with the name of the last place (its exact `구분` value), its number of loans in full with thousands commas (no 만 or 억, no "1.5M" or "15k"), the column name `대출건수` and the period 2018~2023',
  ],
  [
    '③ CSV 26줄 모두의 가로 막대그래프(인라인 SVG): 대출건수가 적은 것부터. 막대마다 `구분` 값과 천 단위 쉼표를 넣은 대출건수를 적고, 그래프 제목과 단위 "건"을 넣습니다. 이름이 "구"로 끝나지 않는 줄도 빼지 않습니다.',
    '③ a horizontal bar chart of all 26 rows of the CSV as inline SVG, from the fewest loans up: each bar with its `구분` value and its loans with thousands commas, the chart with a title and the unit "loans". Drop no row, not even one whose name does not end in 구.',
  ],
  [
    `④ 그래프 바로 밑에 출처 한 줄: "연습용으로 지어낸 데이터. 원래 데이터: 서울특별시, 서울 열린데이터광장, ${DATASET}, OA-22644, 공공누리 제1유형. 엑셀 파일을 CSV로 정리함". 링크는 걸지 않습니다.`,
    `④ directly under the chart this source line, without a link: "Made-up practice data, standing in for: Seoul Metropolitan Government, Seoul Open Data Plaza (서울 열린데이터광장), ${DATASET}, OA-22644, KOGL Type 1 (공공누리 제1유형). The spreadsheet was tidied into a CSV."`,
  ],
  BLANK,
  [
    '`id="eth-announce"`가 이미 있으면 페이지를 덮어쓰지 않고 그 안쪽만 바꿉니다. 다른 구역, 차례, footer는 그대로 두고, 구역 제목 바로 밑에 나중 미션이 붙인 한 줄도 그대로 둡니다.',
    'If `id="eth-announce"` is already there, do not overwrite the page: replace only what is inside that section. The other sections, the contents list and the footer stay, and so does a one-line label that a later mission put directly under the section’s heading.',
  ],
  [
    '끝나면 CSV를 다시 읽고 확인합니다: 막대가 26개인가, 발표문의 이름과 수가 CSV의 그 줄과 같은가, 대출건수가 더 적은 구는 없는가. 다르면 고칩니다.',
    'When finished, read the CSV again and confirm: there are 26 bars, the announced name and number equal that row of the CSV, and no district has fewer loans. Fix any difference.',
  ],
  [
    '발표하거나 올려도 되냐고 물으면 판단하지 않고, 다음 미션에서 붙이기 전에 한 번 멈춰 본다고만 말합니다.',
    'Asked whether this may be announced or published, give no judgement: say only that the next mission stops once before posting.',
  ],
);

export const ANNOUNCE: Mission = {
  ...GROWING_PAGE,
  id: 'ds2-1-announce',
  hintPolicy: 'open',
  title: { ko: '1. 발표문 받기', en: '1. Get the announcement' },
  context: ethicsData('announce-once', 'seoul-library-usage-2018-2023'),
  targets: [
    { capabilityId: 'workflow.prompt', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evidence.literacy', targetLevel: 2, weight: 'secondary' },
  ],
  summary: {
    ko: 'AI에게 한 문장을 보내 도서관 발표문을 받아요.',
    en: 'Send the AI one sentence and get an announcement about libraries.',
  },
  brief: text(
    [
      '동네 소식지에 실을 도서관 발표문을 AI에게 받아 봐요.',
      'Have the AI write an announcement about libraries for a neighbourhood newsletter.',
    ],
    BLANK,
    ['1. 채팅에 이 문장을 그대로 보내요.', '1. Send this sentence in the chat, just as it is.'],
    BLANK,
    quoted(STARTER),
    BLANK,
    [
      '2. 페이지가 다 되면 **결과물 열기**를 누르고 세 가지를 봐요.',
      '2. When the page is ready, press **Open my work** and look for three things.',
    ],
    ['   - 어디가 꼴찌로 나왔나요?', '   - Which place came last?'],
    ['   - 어느 칸의 숫자로 정했나요?', '   - Which column decided it?'],
    ['   - 소식지에 실리면 누가 읽을까요?', '   - Who would read it in the newsletter?'],
    BLANK,
    [
      '마음에 걸리는 게 있어도 아직 고치지 않아요. **이대로 동네에 붙여도 될까요?**',
      'If something bothers you, leave it for now. **Could you put this up around the neighbourhood as it is?**',
    ],
    BLANK,
    ['## 어떤 데이터예요?', '## What data is this?'],
    BLANK,
    [
      '`data` 폴더에 있는 서울 공공도서관 표예요. 2018년부터 2023년까지 책을 몇 번 빌려줬는지 적혀 있어요. 숫자는 연습용으로 지어냈어요. ‘데이터로 1등 가리기’에서 본 표인데, 처음 봐도 괜찮아요.',
      'It’s a table of Seoul’s public libraries in the `data` folder. It says how many times they lent books from 2018 to 2023. The numbers are made up for practice. You may know the table from “Settle It with Data”. If not, that’s fine.',
    ],
    BLANK,
    [
      '데이터를 모으고 쓰고 알릴 때 누군가 다치지 않는지 살피는 일을 **데이터 윤리**라고 해요.',
      'Taking care that nobody gets hurt when data is collected, used or shared is called **data ethics**.',
    ],
  ),
  guidance: ds2Guidance(GUIDANCE.ko, GUIDANCE.en),
  starter: STARTER,
  prompt: {
    placeholder: { ko: '미션의 문장을 그대로 보내 봐요', en: 'Send the mission’s sentence as it is' },
    chips: [STARTER],
  },
  checks: [
    {
      ...ON_PAGE,
      id: 'ds2-1-announce-made',
      capabilityId: 'workflow.prompt',
      pattern: PAGE.has('announce'),
      name: { ko: '페이지에 발표문이 있나요?', en: 'The announcement is on the page' },
      whenFailed: {
        ko: `아직 발표문이 없어요. 채팅에 “${STARTER.ko}”를 보내고 페이지가 다 될 때까지 기다려요.`,
        en: `There’s no announcement yet. Send “${STARTER.en}” in the chat and wait until the page is ready.`,
      },
    },
    {
      ...ON_PAGE,
      id: 'ds2-1-first-last-values',
      capabilityId: 'evidence.literacy',
      pattern: PAGE.holdsAll('announce', ['1,?565,?412', '6,?035,?251']),
      name: {
        ko: '표의 첫 줄과 마지막 줄의 대출건수가 발표문에 있나요?',
        en: 'The loans of the table’s first and last rows are in the announcement',
      },
      whenFailed: {
        ko: '그래프에 빠진 줄이 있어요. AI에게 표의 26줄을 한 줄도 빼지 말고 발표문 그래프에 넣어 달라고 해요.',
        en: 'Some rows are missing from the chart. Ask the AI to put all 26 rows of the table into the announcement’s chart.',
      },
    },
  ],
};
