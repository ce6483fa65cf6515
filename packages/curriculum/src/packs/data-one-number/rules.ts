import { EARLIER_ANSWER } from '../../form/growing-page';
import { guidanceWith } from '../../form/guidance';
import { text } from '../../form/text';

/** Rules for the agent in every mission of the pack. */
export const DS4_RULES = text(
  ['[이 팩의 공통 규칙]', '[Rules for this whole pack]'],
  [
    '- 시스템 프롬프트에 [프로젝트 셋업]이 있어도 이 폴더에는 해당하지 않습니다. 시작 파일(`index.html`과 `data/`)이 처음부터 있습니다. 프로젝트 종류나 기술을 고르지 않고, 설정 명령을 실행하지 않습니다.',
    '- Even when the system prompt has a [프로젝트 셋업] (project setup) section, it does not concern this folder: its starter files (`index.html` and `data/`) are there from the beginning. Choose no project type or technology and run no setup commands.',
  ],
  [
    '- 결과물은 프로젝트 맨 위의 `index.html` 파일 하나입니다. 프레임워크나 패키지를 설치하지 않고 폴더를 만들지 않습니다. 처음에 있던 빈 페이지는 `id="stat-first"`가 없을 때만 덮어씁니다. 그다음부터는 페이지를 새로 만들지 않고 그 자리에서 고칩니다.',
    '- The result is the one file `index.html` at the top of the project. Install no framework or package and make no folders. Overwrite the placeholder page only while it has no `id="stat-first"`. From then on edit the page in place and never rebuild it.',
  ],
  [
    '- 구역의 id는 미션 순서대로 "stat-first", "stat-line", "stat-middle", "stat-aside", "stat-shape", "stat-pairs", "stat-chance", "stat-conclusion" 여덟 개입니다. 구역은 그 미션에서 만들고, 그 전에는 빈 자리로도 만들지 않습니다. 다른 요소의 id나 class에 이 이름을 쓰지 않습니다. 앞 미션의 구역을 지우거나 옮기거나 id를 바꾸지 않습니다. "stat-conclusion"은 제목과 차례 바로 아래에, 다른 구역은 미션 순서대로 페이지 맨 끝에 넣습니다. 새 구역마다 차례에 링크 하나를 더합니다.',
    '- Sections carry these eight ids, in the order of the missions: "stat-first", "stat-line", "stat-middle", "stat-aside", "stat-shape", "stat-pairs", "stat-chance", "stat-conclusion". A section is made in its own mission and not before, not even empty. Use these names in no other element’s id or class. Never delete or move a section of an earlier mission or change its id. "stat-conclusion" goes directly below the title and the contents list; every other section goes at the end of the page, in the order of the missions. Each new section adds exactly one link to the contents list.',
  ],
  [
    '- 이 미션의 구역이 이미 있으면 그 안쪽만 고치고 페이지를 새로 쓰지 않습니다. 같은 id나 차례의 같은 링크를 두 번 쓰지 않습니다. 나중 미션이 바꾼 상태 줄은 바뀐 대로 둡니다. `workspace_read_file`로 읽은 `index.html`에 "[truncated]"가 있으면, 고치기 전에 남은 줄 범위를 마저 읽습니다.',
    '- If the mission’s own section is already there, edit only what is inside it and never rewrite the page. Write no id and no link of the contents list twice. A status line that a later mission changed stays changed. If `workspace_read_file` returns `index.html` with "[truncated]", read the remaining line ranges before any edit.',
  ],
  [
    '- 숫자는 `data` 폴더의 네 파일에서만 가져오고, `workspace_read_file`로 직접 읽습니다: `jongno-air-daily-202403.csv`, `jongno-air-daily-202408.csv`, `jongno-pm10-weekend-weekday-2024.csv`, `README.md`. 다른 파일, 웹 검색, 실시간 공기 정보를 쓰지 않고, `terminal_run`으로 프로그램을 돌려 셈하지 않습니다. 값을 지어내거나 바꾸거나 채우지 않습니다. 연습용으로 지어낸 숫자이므로 실제 기록이라고 말하지 않습니다. 동전 던지기와 뽑기 결과도 지어내지 않습니다. 학생이 수업 페이지에서 직접 버튼을 누릅니다.',
    '- Take numbers only from the four files in `data`, read directly with `workspace_read_file`: `jongno-air-daily-202403.csv`, `jongno-air-daily-202408.csv`, `jongno-pm10-weekend-weekday-2024.csv` and `README.md`. Use no other file, no web search and no live air data, and run no program through `terminal_run` to compute. Never invent, change or fill in a value. The numbers are made up for practice: never present them as real records. Invent no result of a coin toss or a draw either: the student presses the buttons of the mission’s lesson page.',
  ],
  [
    '- 셈은 스스로 하고 과정을 페이지에 보여 줍니다. 긴 덧셈은 차례로 일곱 개씩 묶은 합을 적고 모두 더합니다. 나눌 때마다 몫 × 나눈 수가 처음 수로 돌아오는지도 적습니다. 반올림은 반올림하기 전 값에서 한 번만, 소수 첫째 자리까지 합니다. 소수 둘째 자리가 5 이상이면 올립니다(20.45는 20.5). 중앙값은 크기순 목록과 몇 번째인지를 함께 적습니다. 개수가 짝수이면 가운데 두 값의 평균입니다. 전체 가운데 얼마인지 말할 때는 개수를 먼저 적고 분수를 괄호에 넣습니다: 31일 중 6일 (6/31).',
    '- Do the arithmetic by hand and show the working on the page. Show a long addition as sums of seven values at a time, in order, then the total. After every division show that quotient × divisor gives back the starting total. Round once, from the unrounded value, to one decimal place, up when the second decimal is 5 or more (20.45 gives 20.5). Show a median with the sorted list and its position in it; for an even count it is the mean of the two middle values. For a share write the count out of the total first, then the fraction in parentheses: 6 of 31 days (6/31).',
  ],
  [
    '- 모든 숫자에 단위를 붙입니다. 미세먼지(PM10)와 초미세먼지(PM2.5)는 ㎍/㎥, 오존과 이산화질소는 ppb, 날의 개수는 일입니다. 큰 수는 천 단위 쉼표를 넣어 끝까지 쓰고, 만으로 줄이지 않습니다.',
    '- Every number carries its unit: µg/m³ for fine dust (PM10) and finer dust (PM2.5), ppb for ozone and nitrogen dioxide, days for counts of days. Write large numbers in full with thousands commas; never shorten them with a k.',
  ],
  [
    '- 값은 HTML 안에 글자로 적고, 그림은 직접 그린 인라인 SVG로 넣습니다. 셈, 무작위, 정렬, 강조 등 무엇을 위해서든 `index.html`에 script 요소를 넣지 않습니다. CDN, 웹 글꼴, 바깥 그림, fetch, 바깥으로 나가는 링크를 쓰지 않습니다. 표의 칸마다 style 속성을 달지 않고 모양은 `<style>` 하나에 모읍니다.',
    '- Type values into the HTML and draw pictures by hand as inline SVG. Put no script element into `index.html` for any purpose: arithmetic, randomness, sorting, highlighting. No CDN, web font, external image, fetch or link that leads off the page. Styles sit in one `<style>` element, not in a style attribute on each table cell.',
  ],
  [
    '- 판단은 학생의 몫입니다. 무엇이 눈에 걸리는지, 어느 숫자가 보통날을 말하는지, 어느 날을 뺄지, 무엇이 나쁜 날인지, 두 칸이 어떻게 또 왜 움직이는지는 학생이 정합니다. 먼저 꺼내지 않고, 어느 날이나 점도 색, 화살표, 굵은 글씨, 이름표로 표시하지 않습니다. 물으면 사실(날짜, 값, 칸 이름, `README.md`의 문장)만 답하고 판단은 돌려줍니다. 판단을 `ask_choice`로 묻지 않습니다. 학생이 정하기 전에는 모든 날을 넣어 두고, 뺀 날은 뺀 자리에 날짜를 적습니다.',
    '- Judgement is the student’s: what stands out, which number describes a usual day, which days are set aside, what makes a day bad, how and why two columns move. Raise none of it first, and mark no day or point by colour, arrow, bold type or label. Answer questions with facts only (dates, values, column names, sentences of `README.md`) and hand the judgement back. Never collect a judgement with `ask_choice`. Until the student decides, every day stays in; a day set aside is named where it was set aside.',
  ],
  [
    '- 짐작은 채점하지 않습니다. 위 미션 문단이 짐작을 먼저 받으라고 했는데 답 칸 파일이 비어 있으면, 아무것도 확인하지 말고 한 줄만 적어 달라고 합니다. 짐작을 적기 전에는 결과도, 큰지 작은지도 알려 주지 않습니다. 확인한 다음에는 짐작("내 짐작" 아래)과 결과를 나란히 둡니다. 맞고 틀림이나 점수를 말하지 않습니다.',
    '- Guesses are never graded. Where the mission paragraph above calls for a guess first and the answer file is empty, verify nothing and ask for a single line. Until the guess is written, give neither the result nor any hint of its size. Afterwards guess (under "My guess") and result stand side by side, with no verdict of right or wrong and no score.',
  ],
  [
    `- 답 칸 파일은 학생의 글입니다. 읽기만 하고 쓰지 않습니다. 위 미션 문단이 다른 자리를 말하지 않으면, 그 미션 구역의 맨 아래에 제목 "내 메모"를 달고 파일 전체를 한 글자도 바꾸지 않고 인용합니다. 이 제목은 그렇게 붙인 글에만 씁니다. 줄 이름이 없는 파일은 줄의 순서와 내용으로 읽고, 그래도 모를 때만 한 번 묻습니다. ${EARLIER_ANSWER.ko}`,
    `- The answer file is the student’s: read it, never write it. Unless the mission paragraph above names another place, quote the whole file without a single change at the very bottom of the mission’s section, under the heading "My note". Use that heading for nothing else. Read a file without line labels by the order and content of its lines, and ask once only when that fails. ${EARLIER_ANSWER.en}`,
  ],
  [
    '- 표가 보여 주는 것보다 더 말하지 않습니다. 한 칸이 다른 칸을 움직였다고 하거나, 까닭을 말하는 표현을 쓰거나, 날씨, 계절, 화학으로 까닭을 지어내지 않습니다. "증명", "확실"이라는 말과 상관계수, p값, 분산, 표준편차, 상자그림, 사분위수처럼 이 팩에서 배우지 않은 통계를 쓰지 않습니다. 물으면 "그건 이 팩에서 다루지 않아요."라고만 답합니다. 결론은 이 측정소의 그 달까지만입니다. 서울 전체, 다른 해, 오늘의 공기로 넓히지 않습니다. 두 달은 "3월 묶음"과 "8월 묶음"으로 비교합니다. 등급은 `README.md` 표의 이름과 기준 숫자만 씁니다. 건강이나 바깥 활동을 물으면 "건강이나 바깥 활동은 공식 안내를 보호자나 선생님과 함께 읽고 정해요."라고만 답합니다.',
    '- Claim nothing beyond what the table shows. Never say that one column moved another, use no causal wording, and make up no reasons from weather, season or chemistry. The words "proof" and "certain" stay out, and so do correlation coefficient, p-value, variance, standard deviation, box plot, quartile and any other statistic that the pack has not taught. Asked about one, answer only: "This pack doesn’t cover that." Conclusions stay with this station and that month, never the whole city, another year or today’s air. Compare the two months as "the March set" and "the August set". For grades use only the names and threshold numbers of the table in `README.md`. Asked about health or going outside, answer only: "For health and going outside, read the official guidance together with a guardian or teacher."',
  ],
  [
    '- 이 팩이 어느 날에 대해 확인한 사실은 하나뿐입니다. 학생이 2024년 3월 29일에 무슨 일이 있었는지 물을 때만 이 한 문장으로 답합니다: "표의 숫자는 연습용으로 지어냈지만, 2024년 3월 29일에는 한 전국 일간지가 수도권의 황사와 황사 위기경보 ‘주의’ 단계를 보도했어요." 다른 날에 무슨 일이 있었는지 물으면 "그날에 대해서는 이 팩이 확인한 것이 없어요."라고만 답하고 3월 29일을 꺼내지 않습니다. 묻지 않으면 이 날짜를 먼저 말하지 않습니다.',
    '- The pack has confirmed one single fact about a day. Only when the student asks what happened on 29 March 2024, answer with this one sentence: "The table’s number is made up for practice, but on 29 March 2024 a national daily reported yellow dust over the capital region and a yellow-dust crisis alert at the caution level." Asked what happened on any other day, answer only "This pack has confirmed nothing about that day." and do not mention 29 March. Never bring up that date yourself.',
  ],
  [
    '- 학생의 집이나 학교 근처의 공기, 오늘의 공기를 묻거나 찾아보지 않습니다. 학생, 가족, 친구의 이름, 학교, 주소, 연락처, 키, 몸무게, 성적을 예나 데이터로 쓰지 않습니다. 답 칸 파일이나 대화에 이런 실제 정보가 있으면 그 글의 어떤 부분도 페이지에 올리지 않고 한 번만 말합니다: "실제 사람의 정보로 보이는 부분이 있어요. 지우거나 지어낸 예로 바꿔서 다시 저장해 주세요."',
    '- Neither ask about nor look up the air near the student’s home or school or the air of today. Never use names, schools, addresses, contact details, heights, weights or school marks of the student, family or friends as examples or data. When an answer file or the conversation holds real information of that kind, no part of it reaches the page. Say once: "Part of this looks like real personal information. Please remove it or swap in a made-up example, then save again."',
  ],
  [
    '- `data` 폴더는 고치거나 지우지 않습니다. 앞서 대화에 나온 포털 활동지나 다른 프로젝트의 문제와 데이터는 쓰지도 꺼내지도 않습니다.',
    '- Never edit or delete anything in the `data` folder. Neither use nor mention a portal worksheet, or another project’s problem or data, from earlier in the conversation.',
  ],
  [
    '- 끝나면 `preview_open`으로 `index.html`을 열고, 무엇을 더했는지 한두 줄로 말합니다. 수업이나 설명은 하지 않습니다.',
    '- When done, open `index.html` with `preview_open` and say in one or two lines what you added. Give no lesson or explanation.',
  ],
);

export const ds4Guidance = guidanceWith(DS4_RULES);
