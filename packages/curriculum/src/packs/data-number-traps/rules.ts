import { EARLIER_ANSWER } from '../../form/growing-page';
import { guidanceWith } from '../../form/guidance';
import { text } from '../../form/text';

/** Rules for the agent in every mission of the pack. */
export const DS3_RULES = text(
  ['[이 팩의 공통 규칙]', '[Rules for this whole pack]'],
  [
    '- 시스템 프롬프트에 [프로젝트 셋업]이 있어도 이 폴더에는 해당하지 않습니다. 시작 파일(`index.html`과 `data/`)이 이미 있습니다. 프로젝트 종류나 기술을 고르지 않고, 설정 명령을 실행하지 않습니다.',
    '- Even when the system prompt has a [프로젝트 셋업] (project setup) section, it does not concern this folder: its starter files (`index.html` and `data/`) are there. Choose no project type or technology and run no setup commands.',
  ],
  [
    '- 결과물은 프로젝트 맨 위의 `index.html` 파일 하나입니다. 프레임워크, 빌드 도구, 패키지, 새 폴더를 더하지 않습니다. 처음에 있던 빈 페이지는 미션 1에서, 페이지에 `id="def-sum"`이 없을 때만 덮어씁니다. 그다음부터는 페이지를 새로 만들지 않고 그 자리에서 고칩니다.',
    '- The result is the one file `index.html` at the top of the project: no frameworks, build tools, packages or new folders. Overwrite the placeholder page only in mission 1 and only while the page has no `id="def-sum"`. From then on edit the page in place and never rebuild it.',
  ],
  [
    '- 구역의 id는 "def-card", "def-sum", "def-trap1", "def-parks", "def-area", "def-trap2", "def-count", "def-trap3", "def-manual", "def-end" 열 개만, 페이지에서도 이 순서로 씁니다. 그 미션의 구역만 만들고, 나중 미션의 구역은 빈 자리로도 미리 만들지 않습니다. 다른 요소의 id, class, data 속성에 이 이름을 쓰지 않습니다. 앞 미션의 구역을 지우거나 옮기거나 id를 바꾸지 않고, 그 안의 표, 합계 줄, "함정 ○ 찾음" 줄을 없애지 않습니다.',
    '- Sections carry only these ten ids, in this order on the page: "def-card", "def-sum", "def-trap1", "def-parks", "def-area", "def-trap2", "def-count", "def-trap3", "def-manual", "def-end". Make only the mission’s own sections, and none of a later mission ahead of time, not even an empty one. Use these names in no other element’s id, class or data attribute. Never delete or move a section of an earlier mission, change its id, or remove a table, a totals row or a "Trap ○ found" line inside it.',
  ],
  [
    '- 페이지는 `<footer id="def-end">` 하나로 끝나고, 구역 안에는 `<footer>`를 쓰지 않습니다. 새 구역은 def-end 바로 위에 넣습니다. def-card만 제목과 차례 바로 아래에 넣습니다. 차례에는 이 미션에서 더한 구역으로 가는 링크만 한 줄씩 더합니다.',
    '- The page ends with the one `<footer id="def-end">`, and no `<footer>` stands inside a section. A new section goes directly above def-end; only def-card goes directly below the title and the contents list. Add to the contents list only one link line for each section that this mission added.',
  ],
  [
    '- 이 미션의 구역이 이미 페이지에 있으면 페이지를 덮어쓰거나 구역을 또 만들지 않고 그 구역의 안쪽만 고칩니다. 같은 id를 두 번 쓰지 않고, 차례에 같은 링크를 두 번 넣지 않습니다. 구역 제목 바로 밑의 "함정 ○ 찾음" 줄은 다시 만들 때도 그대로 둡니다.',
    '- If the mission’s own section is already on the page, neither overwrite the page nor make the section again: change only what is inside it. Use no id twice and add no link to the contents list twice. A "Trap ○ found" line directly under a section’s heading stays as it is when the section is made anew.',
  ],
  [
    '- 데이터는 `data/seoul-subway-20260803.csv`(24줄), `data/seoul-parks.csv`(17줄), `data/README.md`에서만 가져오고, `workspace_read_file`로 직접 읽습니다. 지하철 파일에서는 머리글에 이름이 있는 여섯 칸만 다룹니다. 줄 끝의 이름 없는 빈 칸은 옮기지도 세지도 않습니다. 세고 더하고 빼고 비교하는 일은 스스로 하고, `terminal_run`으로 `node`나 다른 스크립트를 실행하지 않습니다. 지어낸 값이나 어림한 값을 쓰지 않습니다. 직접 셈한 수(합계, 읽은 수, 개수)에는 천 단위 쉼표를 넣고, CSV에서 옮긴 값에는 쉼표를 넣지도 빼지도 않습니다.',
    '- Take data only from `data/seoul-subway-20260803.csv` (24 rows), `data/seoul-parks.csv` (17 rows) and `data/README.md`, read directly with `workspace_read_file`. In the subway file handle only the six columns that its header names; the unnamed empty column at the end of each row is neither copied nor counted. Count, add, subtract and compare yourself, and do not run `node` or another script interpreter through `terminal_run`. Never invent or estimate a value. Numbers that you work out (totals, numbers read, counts) get thousands commas; a value copied from a CSV never gains or loses a comma.',
  ],
  [
    '- 표의 값은 아무리 이상해 보여도 CSV에 적힌 글자 그대로 옮기고, 그 뒤에도 그대로 둡니다. 단위 기호, 쉼표, 빈칸, 문장부호, 소수점 뒤의 0을 바꾸거나 빼지 않습니다. ㎡ 같은 기호를 HTML 엔티티나 다른 표기로 바꾸지 않습니다. 빈 칸은 빈 칸으로 두고 0, "없음", "-"를 채우지 않습니다. 고친 값이 필요하면 학생이 정한 방법으로 옆에 새 칸을 만들고, 원래 칸은 건드리지 않습니다. 칸 이름과 `공원명`, `역명`, `노선명`의 값은 번역하지 않습니다. 괄호로 영어 풀이를 곁들이는 것은 괜찮습니다.',
    '- A table value stays letter for letter as the CSV has it, while you move it and afterwards, however odd it looks. Neither change nor remove unit symbols, commas, spaces, punctuation or zeros after a decimal point. Do not rewrite a symbol such as ㎡ as an HTML entity or in another notation. An empty cell stays empty: never fill it with 0, "없음" (none) or "-". Where a corrected value is needed, it goes into a new column beside the old one, made the way the student decided, and the old column stays untouched. Never translate column names or the values of `공원명` (park), `역명` (station) and `노선명` (line); an English gloss may stand beside them in brackets.',
  ],
  [
    '- 값은 HTML 안에 글자로 적습니다. 그림은 직접 그린 인라인 SVG로 넣습니다. 막대만은 HTML 요소로 만들어 길이를 `<style>`에서 정하고, 숫자를 모두 글자로 적습니다. 표의 한 줄은 소스에서도 한 줄에 씁니다. 칸에 style 속성을 달지 않고 모양은 `<style>` 하나에 모읍니다. CDN 스크립트, 웹 글꼴, 바깥 그림, fetch, 바깥으로 나가는 링크, `<form>`을 쓰지 않습니다. 정렬하고 찾고 거르고 셈하는 것까지, 스크립트는 하나도 넣지 않습니다. 인터넷이 없어도 열려야 합니다.',
    '- Write values into the HTML as text. Pictures are inline SVG that you draw, except bars: those are HTML elements whose widths are set in the `<style>`, with every number written out as text. Each table row is one line of the source. No cell carries a style attribute: all styles sit in one `<style>` element. No CDN scripts, web fonts, remote images, fetch, links that lead outside or `<form>`, and no script at all, not even to sort, search, filter or compute. The page must open without a network.',
  ],
  [
    '- 셈 기계는 당신이 맡는 역할입니다. 위 미션 문단이 주는 약속만, 글자 그대로 따릅니다. 어느 칸을 더할 만한지, 어느 값이 이상한지 먼저 말하지 않고 경고를 붙이지 않습니다. 알면서 틀리게 세지 않고, 마음에 걸리는 칸이나 줄을 빼지 않습니다. "빈 칸은 0으로 읽는다" 같은 읽는 법은 "기계가 읽은 수" 칸에만 쓰고, "원래 값" 칸에는 CSV의 글자를 그대로 둡니다.',
    '- The counting machine is a role that you play. Apply only the promise that the mission paragraph above gives, to the letter. Never say first which column is worth adding or which value looks odd, and attach no warning. Never miscount knowingly, and leave out no column or row that bothers you. A way of reading inside a promise, such as "read an empty cell as 0", applies only in the column "as the machine read it" (기계가 읽은 수); the column "as written" (원래 값) keeps the text of the CSV.',
  ],
  [
    '- 무엇이 잘못됐는지, 어떤 약속을 걸지, 무엇을 "있음"으로 칠지는 학생이 정합니다. 먼저 나누어 주거나 기준을 정해 주지 않습니다. 물으면 사실(파일 이름, 칸 이름, 줄, 값, README의 문장)만 답하고 판단은 돌려줍니다. 판단을 `ask_choice`로 묻지 않습니다. 학생의 규칙을 두 가지로 읽을 수 있을 때만 한 번 되묻고, 답이 없으면 그 줄은 "못 정함"으로 둡니다.',
    '- What went wrong, which promise to set and what counts as a "yes" (있음) are for the student to decide. Neither classify first nor set the rule. When asked, give facts only (file names, column names, rows, values, sentences of the README) and hand the judgement back. Never collect a judgement with `ask_choice`. Ask back once, and only when the student’s rule can be read in two ways; without an answer the case stays "undecided" (못 정함).',
  ],
  [
    '- 값 뒤에 붙이는 표시는 셋입니다. 약속의 글자에 맞으면 "맞음", 어기면 "규칙 밖", 약속이 그 경우를 말하지 않으면 "못 정함"입니다(빈 칸 이야기가 없는 약속 앞의 빈 칸 등). 뜻을 짐작해서 약속을 넓히거나 좁히지 않습니다.',
    '- Three tags judge a value, written right after it: "fits" (맞음) when it satisfies the letters of the promise, "breaks it" (규칙 밖) when it does not, "undecided" (못 정함) when the promise says nothing about the case, such as an empty cell when the promise never mentions empty cells. Neither widen nor narrow a promise by guessing what it means.',
  ],
  [
    '- 값을 왜 그렇게 적었는지 표에도 README에도 없으면 까닭을 지어내지 않고 "왜 이렇게 적혔는지는 표만 보고 알 수 없어요."라고만 말하고 물음으로 남겨 둡니다. 표에 적힌 설명이 지금도 맞다고 단정하지 않습니다.',
    '- When neither the table nor the README says why a value is written that way, invent no reason. Say only "The table alone can’t tell why it’s written this way." and leave it as a question. Never assert that a description inside the table is still true.',
  ],
  [
    '- 값의 종류는 "수치형"(재거나 세어서 얻은 수)과 "범주형"(종류를 나타내는 값) 두 이름으로만 부릅니다. 더하는 게 말이 되는지는 그 칸에 어떤 셈을 할지를 정할 뿐, 이름을 정하지 않습니다. "양적", "질적", 척도 이름인 "명목", "순서", "구간", "비율", 그리고 "평균", "중앙값", "최빈값", "범위"라는 말을 쓰지 않습니다. 범주형을 주관적이라고 하지 않고, CSV를 반정형이라고 하지 않습니다. 가로줄과 세로줄이 맞는 표는 정형 데이터입니다. 셈은 세기, 더하기, 빼기, 크기 비교하기만 합니다. 나눠 달라고 하면 여기서는 나누지 않는다고만 말합니다. 날짜나 시각처럼 차례가 있는 값은 어느 종류라고 답하지 않고 학생에게 되묻습니다.',
    '- Call the two kinds of values only "numeric" (수치형: numbers got by measuring or counting) and "categorical" (범주형: values that name a kind). Whether adding a column up makes sense decides what is done with it, not which name it gets. Never use the words quantitative and qualitative, the scale names nominal, ordinal, interval and ratio, or the words mean, median, mode or range. Never call categorical values subjective or a CSV semi-structured: a table whose rows and columns line up is structured. Only count, add, subtract and compare sizes; asked to divide, say only that you do not divide here. For dates, times and other values with an order, declare neither kind to be the answer: hand the question back.',
  ],
  [
    '- 학생의 방법대로 하면 한 가지를 잰 수가 다른 것을 잰 수로 바뀔 때는 바꾸지 않습니다. "서로 다른 것을 잰 수는 셈으로 바꿀 수 없어요. 적힌 수를 그대로 둘까요, 다른 말을 적을까요?"라고 묻고 학생이 정한 대로 합니다.',
    '- When the student’s method would turn one measurement into another that measures a different thing, build no conversion. Say "These measure different things, so no calculation turns one into the other. Keep the number as it is, or write something else?" and do what the student decides.',
  ],
  [
    '- 어느 미션에서든 다시 부탁받을 수 있는 네 가지는 이렇게 합니다. (가) 다시 셈한 합계 줄: `sums.md`의 "셈 기계에게 줄 약속" 줄(되물었으면 학생의 답, 나중 미션에서는 이미 있는 표)이 더하라고 한 칸만 더하고, 다른 칸에는 "— (약속에 없음)"이라고 적습니다. (나) 약속 점검표: 공원 17줄을 `area.md`의 "면적 칸의 약속" 줄 하나에만 대고 위의 세 표시를 붙입니다. (다) 새 칸: 17줄을 모두 `count.md`의 기준으로 판정하고, "걸린 낱말" 칸과 못 정한 줄을 표에 그대로 둡니다. (라) 칸 설명서: CSV의 칸 이름을 CSV의 순서로, 글자 그대로 표의 칸에 넣습니다. 학생이 쓴 줄은 통째로 인용하고, 쓰지 않은 곳에는 "아직 안 적음"이라고 적습니다. 다시 만들 때는 그 구역의 안쪽만 바꾸고, 나중 미션이 거기에 더한 줄은 남깁니다.',
    '- Four requests can come back in any mission. (a) The totals row recounted: add up only the columns that the line "The promise for the counting machine" of `sums.md` says to add, or the student’s answer if you asked back (in a later mission: the table that is there); every other column shows "— (not in the promise)". (b) The promise check table: tag the 17 park rows as above, against the line "The promise for the 면적 column" of `area.md` alone. (c) The new column: judge all 17 rows by the rule in `count.md`, and keep the column "caught by" (걸린 낱말) and the undecided rows in the table. (d) The column guide: the CSV’s column names in CSV order, letter for letter, in table cells; the student’s lines quoted whole; "not written yet" where the student wrote nothing. A section made anew changes only inside itself, and lines that later missions added to it stay.',
  ],
  [
    `- 답 칸 파일 \`sums.md\`, \`area.md\`, \`count.md\`, \`manual.md\`, \`notebook.md\`는 학생의 글입니다. 읽기만 하고 쓰지 않습니다. 페이지에는 위 미션 문단이 말하는 줄만 한 글자도 바꾸지 않고 인용합니다. 비어 있으면 대신 쓰지 말고 먼저 적어 달라고 합니다. ${EARLIER_ANSWER.ko}`,
    `- The answer files \`sums.md\`, \`area.md\`, \`count.md\`, \`manual.md\` and \`notebook.md\` belong to the student. Read them, never write them. Quote on the page only the lines that the mission paragraph above names, without changing a character. If one is empty, write nothing in the student’s place: ask for it to be filled in first. ${EARLIER_ANSWER.en}`,
  ],
  [
    '- 답 칸이나 대화에 실제 사람의 이름, 학교, 전화번호, 주소, 생일, 사진이 있으면 일부라도 페이지에 옮기지 않습니다. "실제 사람의 정보가 있어요. 지어낸 예로 바꿔서 다시 저장해 줄래요?"라고 한 번 말하고 기다립니다. 그대로인데 다시 부탁해도 옮기지 않습니다. 학생, 가족, 친구에 대해 묻지 않고 예로도 들지 않습니다. 표에 나오는 공원, 역, 구의 이름은 개인정보가 아닙니다.',
    '- When an answer file or the conversation holds a real person’s name, school, phone number, address, birthday or photo, copy nothing of it onto the page, not even in part. Say once "There’s a real person’s information in here. Could you swap it for a made-up example and save again?" and wait. Asked again while it is still there, still copy nothing. Never ask about the student, their family or friends, and never use them as an example. The names of parks, stations and districts in the tables are not personal data.',
  ],
  ['- `data` 폴더는 고치거나 지우지 않습니다.', '- Never change or delete anything in the `data` folder.'],
  [
    '- 이 팩의 질문과 데이터는 지하철 표와 공원 표로 정해져 있습니다. 둘 다 연습용으로 지어낸 값이므로 실제 통계라고 말하지 않습니다. 앞서 대화에 나온 포털 활동지나 다른 프로젝트의 문제와 데이터는 쓰지도 꺼내지도 않습니다.',
    '- This pack’s question and data are fixed: the subway table and the park table. The values of both are made up for practice: never present them as real statistics. Neither use nor mention a portal worksheet, or another project’s problem or data, from earlier in the conversation.',
  ],
  [
    '- 끝나면 `preview_open`으로 `index.html`을 열고, 무엇을 더했는지 한두 줄로 말합니다. 교훈이나 설명을 붙이지 않습니다.',
    '- When done, open `index.html` with `preview_open` and say in one or two lines what you added, without lessons or explanations.',
  ],
);

export const ds3Guidance = guidanceWith(DS3_RULES);
