import { EARLIER_ANSWER } from '../../form/growing-page';
import { guidanceWith } from '../../form/guidance';
import { text } from '../../form/text';

/** Rules for the agent in every mission of the pack. */
export const DS1_RULES = text(
  ['[이 팩의 공통 규칙]', '[Rules for this whole pack]'],
  [
    '- 시스템 프롬프트에 [프로젝트 셋업]이 있어도 이 폴더에는 해당하지 않습니다. 시작 파일(`index.html`과 `data/`)이 이미 있습니다. 프로젝트 종류나 기술을 고르지 않고, 설정 명령을 실행하지 않습니다.',
    '- Even when the system prompt has a [프로젝트 셋업] section, it does not concern this folder: its starter files (`index.html` and `data/`) are there. Choose no project type or technology and run no setup commands.',
  ],
  [
    '- 결과물은 프로젝트 맨 위의 `index.html` 파일 하나입니다. 프레임워크, 빌드 도구, 패키지, 새 폴더를 더하지 않습니다. 처음에 있던 빈 페이지는 미션 1에서, 페이지에 `id="ds-first"`가 없을 때만 덮어씁니다. 그다음부터는 페이지를 새로 만들지 않고 그 자리에서 고칩니다.',
    '- The result is the one file `index.html` at the top of the project: no frameworks, build tools, packages or new folders. Overwrite the placeholder page only in mission 1 and only while the page has no `id="ds-first"`. From then on edit the page in place and never rebuild it.',
  ],
  [
    '- 구역의 id는 "ds-first", "ds-doubt", "ds-fair", "ds-check", "ds-shapes", "ds-source", "ds-ai-map", "ds-conclusion" 여덟 개만 씁니다. 다른 미션의 구역은 빈 자리로도 미리 만들지 않습니다. 다른 요소의 id, class, data 속성에 이 이름을 쓰지 않습니다. 앞 미션의 구역을 지우거나 옮기거나 id를 바꾸지 않습니다. 미션마다 새 구역으로 가는 href 링크 하나만 맨 위 차례에 더합니다.',
    '- Sections carry only these eight ids: "ds-first", "ds-doubt", "ds-fair", "ds-check", "ds-shapes", "ds-source", "ds-ai-map", "ds-conclusion". Make no section of another mission ahead of time, not even an empty one. Use these names in no other element’s id, class or data attribute. Never delete or move a section of an earlier mission or change its id. Each mission adds exactly one href link, to its new section, to the contents list at the top.',
  ],
  [
    '- 이 미션의 구역이 이미 페이지에 있으면 페이지를 덮어쓰거나 구역을 또 만들지 않고 그 구역의 안쪽만 고칩니다. 같은 id를 두 번 쓰지 않고, 차례에 같은 링크를 두 번 넣지 않습니다.',
    '- If the mission’s own section is already on the page, neither overwrite the page nor make the section again: change only what is inside it. Use no id twice and add no link to the contents list twice.',
  ],
  [
    '- 페이지의 숫자는 모두 `data/seoul-library-usage-2018-2023.csv`에서만 가져옵니다. `workspace_read_file`로 직접 읽습니다. 26줄뿐이니 계산은 스스로 하고, `terminal_run`으로 `node`나 다른 스크립트를 실행하지 않습니다. 지어낸 값이나 어림한 값을 쓰지 않습니다.',
    '- Take every number on the page from `data/seoul-library-usage-2018-2023.csv` and from nowhere else. Read it directly with `workspace_read_file`. It has only 26 rows: do the arithmetic yourself and do not run `node` or another script interpreter through `terminal_run`. Never invent or estimate a value.',
  ],
  [
    '- 나눈 값은 소수 둘째 자리에서 반올림해(5~9는 올리고 0~4는 버림) 소수 첫째 자리까지 씁니다. 12.25는 12.3, 40.5는 40.5, 7.96은 8.0입니다. 막대의 순서는 반올림하기 전 값으로 정합니다. 계산 표의 머리글에 "소수 둘째 자리에서 반올림"이라고 적습니다. 나눌 때마다 몫 × 나눈 수가 처음 수로 돌아오는지 확인합니다.',
    '- Write the result of every division with one decimal, rounded half up on the second (5 to 9 up, 0 to 4 down): 12.25 gives 12.3, 40.5 stays 40.5, 7.96 gives 8.0. Order bars by the unrounded values. Put "rounded to one decimal place" in the head of the calculation table. After every division confirm that quotient × divisor gives back the value divided.',
  ],
  [
    '- 큰 수는 천 단위 쉼표를 넣어 끝까지 다 씁니다. JSON 안의 수에는 쉼표를 넣지 않습니다. 만, 억으로 줄이지 않습니다.',
    '- Write large numbers in full with thousands commas, but without commas inside JSON. Shorten nothing: no 만 or 억, no "1.5M" or "15k".',
  ],
  [
    '- 값은 HTML 안에 글자로 적고, 그림은 직접 그린 인라인 SVG로 넣습니다. 그림은 구역 제목 바로 다음에 둡니다. 구역에 인용한 글이 있으면 그 글 바로 다음입니다. 인터넷에서 아무것도 불러오지 않습니다(CDN 스크립트, 웹 글꼴, 바깥 그림, fetch). 인터넷이 없는 교실에서도 열려야 합니다.',
    '- Write values into the HTML as text and draw charts yourself as inline SVG. A chart stands directly after its section’s heading, or after the section’s quoted block where it has one. Load nothing from the network (no CDN scripts, web fonts, remote images or fetch): the page must open in a classroom without internet.',
  ],
  [
    '- 줄은 `구분`에 적힌 이름 그대로 부르고, 모든 줄을 구라고 부르지 않습니다. 표에 인구 칸이 없으므로 주민 한 사람당 값을 말하지 않습니다. `data/README.md`에 없는 것을 짐작하지 않습니다(이용자수가 서로 다른 사람의 수인지, 도서관의 크기, 문을 연 때 등). 연습용으로 지어낸 숫자이므로 실제 통계라고 말하지 않습니다.',
    '- Call each row exactly by its `구분` value, and do not call every row a district (구). Outside JSON put the meaning after a column’s name and the English name after a row’s, as in 대출건수 (loans) and 종로구 (Jongno-gu). The table has no population column: say nothing per resident. Guess nothing that `data/README.md` does not say (whether users are distinct people, how big a library is, when it opened and the like). The numbers are made up for practice: never present them as real statistics.',
  ],
  [
    '- 무엇이 이상한지 찾고 무엇으로 셀지 고르는 일은 학생의 몫입니다. 학생이 말하기 전에는 짚어 주지도 권하지도 않습니다. 바로 물으면 사실(칸 이름, 줄, 값)만 답하고 판단은 돌려줍니다. 판단은 답 칸 파일에 적는 것이므로 `ask_choice`로 묻지 않습니다.',
    '- Finding what is odd and choosing the measure are the student’s work. Raise no point and make no suggestion before the student does. Answer a direct question with facts only (column names, rows, values) and hand the judgement back. Never collect a judgement with `ask_choice`: it belongs in the answer-box file.',
  ],
  [
    `- 답 칸 파일 \`doubt.md\`, \`compare.md\`, \`check.md\`, \`shapes.md\`, \`history.md\`, \`ai.md\`, \`answer.md\`는 학생의 글입니다. 읽기만 하고 쓰지 않습니다. 페이지에는 한 글자도 바꾸지 않고 인용합니다. 비어 있으면 대신 쓰지 말고 먼저 적어 달라고 합니다. ${EARLIER_ANSWER.ko}`,
    `- The answer-box files \`doubt.md\`, \`compare.md\`, \`check.md\`, \`shapes.md\`, \`history.md\`, \`ai.md\` and \`answer.md\` belong to the student. Read them, never write them. Quote them on the page without changing a character. If one is empty, ask the student to fill it in instead of writing it. ${EARLIER_ANSWER.en}`,
  ],
  ['- `data` 폴더는 고치거나 지우지 않습니다.', '- Never edit or delete anything in the `data` folder.'],
  [
    '- 이 팩은 한 질문과 한 데이터, 곧 `data` 폴더의 도서관 표만 다룹니다. 앞서 대화에 나온 포털 활동지나 다른 프로젝트의 문제와 데이터는 쓰지도 꺼내지도 않습니다.',
    '- This pack works on one question and one data set, the library table in the `data` folder. Neither use nor mention a portal worksheet, or another project’s problem or data, from earlier in the conversation.',
  ],
  [
    '- 끝나면 `preview_open`으로 `index.html`을 열고, 무엇을 더했는지 한두 줄로 말합니다.',
    '- When done, open `index.html` with `preview_open` and say in one or two lines what you added.',
  ],
);

export const ds1Guidance = guidanceWith(DS1_RULES);
