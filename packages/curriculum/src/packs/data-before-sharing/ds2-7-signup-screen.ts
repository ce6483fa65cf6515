/*
 * Defines the mission in which a made-up sign-up screen is drawn on the page, the student writes
 * down what bothers them, and a second screen is drawn with just the changes they asked for. Two
 * chat sentences drive it: BUILD creates eth-signup from the practice file, and FIX creates
 * eth-consent from consent.md, leaving the first screen in place for comparison. GUIDANCE keeps
 * the assistant from pointing out problems or repairing more than was written. The two page checks
 * share one pattern for the notice that the screen is made up, and a third check asks for the
 * saved answer between them.
 */
import { isAnswered, ON_PAGE } from '../../form/checks';
import { GROWING_PAGE } from '../../form/growing-page';
import type { Mission } from '../../form/mission';
import { BLANK, quoted, text } from '../../form/text';
import { ethicsData } from './context';
import { ds2Guidance } from './rules';
import { CHARGES_ARE_NO_FINES, PAGE } from './shared';

/**
 * The answer box and the not-empty check read the name from here; FIX, the answer label and
 * GUIDANCE repeat it as plain text. Besides being quoted on the page, this file is the instruction
 * for the second screen: the assistant takes the changes from its line "What to change on the
 * fixed screen" and leaves the rest as on the first screen. An empty file therefore stops the
 * second request, and the assistant asks for the answer first. The student saves it twice, once
 * before the lesson and once after it, and keeps adding to the same text.
 */
const FILE = 'consent.md';
/**
 * "Without changing anything" carries the exercise: the screen was invented with things to fix, so
 * an assistant that made the wording fairer or removed a ticked box would take away what the
 * student is meant to find. The path is also written out in GUIDANCE, and the context below names
 * practice-signup, so these have to agree. The sentence is quoted in the brief, offered as the
 * first chip and repeated when the first check fails. Sending it again is harmless to the page
 * structure: an existing eth-signup keeps its place and only its inside is redrawn from the file.
 */
const BUILD = {
  ko: 'data/practice-signup.md에 적힌 가입 화면을 하나도 고치지 말고 페이지에 만들어 줘',
  en: 'Build the sign-up screen described in data/practice-signup.md on the page, without changing anything',
};
const FIX = {
  ko: 'consent.md를 그대로 붙이고, 바로 밑에 내가 적은 대로 고친 가입 화면을 만들어 줘',
  en: 'Pin consent.md word for word, and right under it build the sign-up screen fixed the way I wrote',
};

/**
 * Source text for a regular expression, shared by both page checks. It accepts the Korean opening
 * of the notice or the English one, so a page in either language can pass. "Made-up screen"
 * matches through the hyphen, and "made up practice screen" matches through the space and the
 * optional word; "Made-up records", the notice used in missions 5 and 6, does not. The outer
 * non-capturing group keeps the alternation together when the text is placed inside a longer
 * pattern; without it the bar would split that whole pattern. The notice lines in GUIDANCE must
 * keep one of these openings.
 */
const MADE_UP_SCREEN = '(?:연습용 화면이에요|[Mm]ade[ -]up (?:practice )?screen)';

/**
 * The numbered points make a realistic screen that cannot collect anything: the fields are
 * disabled, and each button has type="button" because a button inside a form submits by default.
 * The terms box shows five lines but holds 35, the five from the file plus thirty repeats, so it
 * has to scroll and no further terms need inventing. The notice under the heading stays even on
 * request, because the page checks look for it. If one of the four required items seems to be
 * missing, the assistant asks once and does not fill it in, which leaves the discovery to the
 * student.
 */
const GUIDANCE = text(
  [
    '이 미션에서 학생은 가입 화면에서 마음에 걸리는 곳을 스스로 찾고 어떻게 고칠지 정합니다.',
    'In this mission the student finds what bothers them about a sign-up screen and decides how to fix it.',
  ],
  BLANK,
  [
    '무엇이 잘못됐는지 찾고 무엇을 바꿀지 정하는 일은 학생의 몫입니다. 먼저 문제를 짚거나, 속임수의 이름을 대거나, 고칠 점을 권하지 않습니다. 무엇이 문제냐고 물으면 화면의 어디를 보고 있는지 되묻습니다. eth-signup이나 eth-consent의 한 곳을 물으면 거기 적힌 것만 말합니다. 속임수의 이름과 개념은 다른 곳의 예로 설명합니다. 이 화면이 불법이냐고 물으면 판정하지 않고, 질문에 맞는 법 문장만 말합니다.',
    'Finding what is wrong and deciding what to change are the student’s work. Never point out a problem, name a trick or suggest a fix first. Asked what the problem is, ask back which part of the screen the student is looking at. Asked about one spot of eth-signup or eth-consent, say only what is written there. Explain trick names and ideas with examples from elsewhere. Asked whether the screen is illegal, give no verdict, only the law sentence that fits the question.',
  ],
  BLANK,
  [
    '첫 번째 부탁(가입 화면 만들기): `data/practice-signup.md`를 읽고 eth-end 바로 위에 `id="eth-signup"` 구역을 만듭니다. 제목 "고치기 전 가입 화면", 바로 밑에 안내 줄 "연습용 화면이에요 — 일부러 고칠 곳을 넣어 지어낸 가입 화면이에요", 그다음 화면입니다. 이미 있으면 그 안쪽만 파일대로 다시 그립니다. 화면은 이렇게 만듭니다.',
    'First request, building the sign-up screen: read `data/practice-signup.md` and make the section `id="eth-signup"` directly above eth-end with the heading "Sign-up screen before fixing", directly under it the notice line "Made-up screen — a sign-up screen invented with things to fix", then the screen. If the section is already there, redraw only what is inside it, following the file. The screen:',
  ],
  [
    '① 말, 순서, 체크 상태, 크기는 파일의 1~6에 적힌 그대로입니다. 칸, 글, 버튼을 더하지 않고, 더 분명하거나 공정하게 바꾸지 않습니다.',
    '① Wording, order, ticks and sizes are exactly as parts 1 to 6 of the file give them. Add no field, text or button, and make nothing clearer or fairer. The Korean wording stays. An English gloss in brackets may follow each line; give one to a student who writes in English.',
  ],
  [
    '② 입력 칸은 모두 disabled이고 placeholder는 "입력하지 않아요"입니다. 체크 상자는 파일대로 처음부터 체크되어 있고 disabled입니다.',
    '② Every input field is disabled with the placeholder "입력하지 않아요". The tick boxes are ticked from the start, as in the file, and disabled.',
  ],
  [
    '③ 약관 상자는 CSS로 글 다섯 줄 높이이고 안에서 스크롤됩니다. 파일의 다섯 줄 다음에 "…(연습용 예시 — 비슷한 긴 글이 이어져요)"를 서른 번 되풀이합니다. 약관을 새로 지어내지 않습니다.',
    '③ The terms box is five text lines high (a CSS height) and scrolls inside: the file’s five lines, then the line "…(연습용 예시 — 비슷한 긴 글이 이어져요)" thirty times. Invent no further terms.',
  ],
  [
    '④ 버튼은 모두 `<button type="button">`이고 스크립트가 없어서 눌러도 아무 일이 없습니다. 누르면 나온다고 적힌 알림은 작은 글씨 옆에 "(누르면 나오는 알림)"이라고 달아 글로 적습니다.',
    '④ Every button is a `<button type="button">` without a script, so that pressing does nothing. The notice that the file says is shown on pressing is written out as text next to the small text, labelled "(누르면 나오는 알림)".',
  ],
  [
    '⑤ 작은 회색 글씨는 12px 정도로 작되, 흰 바탕과의 명암비가 4.5:1 이상인 회색입니다.',
    '⑤ The small grey text is small, about 12px, in a grey with a contrast of at least 4.5:1 against white.',
  ],
  [
    '⑥ 앱의 AI 도우미가 하는 말은 화면 아래 말풍선에 그대로 넣습니다. 문제를 짚거나 설명하거나 색으로 표시하지 않습니다.',
    '⑥ The words of the app’s AI assistant stand in a speech bubble under the screen, word for word. Point out, explain and colour no problem.',
  ],
  BLANK,
  [
    '두 번째 부탁(고친 화면): `consent.md`가 비어 있으면 먼저 적어 달라고 합니다. eth-signup이 없으면 첫 번째 부탁대로 먼저 만듭니다. eth-signup은 비교해 볼 수 있게 그대로 둡니다. eth-end 바로 위에 `id="eth-consent"` 구역을 만들어 제목 "고친 가입 화면", 바로 밑에 안내 줄 "연습용 화면이에요 — 내가 적은 바꿀 것대로 고친 가입 화면이에요", `consent.md` 전체를 그대로, 고친 화면을 넣습니다. 안내 줄은 빼 달라고 해도 그대로 둡니다. 이미 있으면 인용한 글과 고친 화면만 바꿉니다.',
    'Second request, the fixed screen: if `consent.md` is empty, ask the student to write in it first. With no eth-signup, build it first as above. Leave eth-signup unchanged, for comparison. Make the section `id="eth-consent"` directly above eth-end with the heading "Fixed sign-up screen", directly under it the notice line "Made-up screen — the sign-up screen fixed the way I wrote", the whole of `consent.md` unchanged, and the fixed screen. The notice line stays even when the student asks to remove it. If the section is already there, replace only the quote and the fixed screen.',
  ],
  [
    '고친 화면은 `consent.md`의 "고친 화면에서 바꿀 것" 줄에 적힌 것만 다르고 나머지는 첫 화면과 같습니다. 입력 칸은 disabled, 버튼은 `<button type="button">`입니다. 적지 않은 것을 고치지 않습니다. 바꿀 것이 분명하지 않으면 한 번 되묻습니다.',
    'The fixed screen differs only where the line "What to change on the fixed screen" of `consent.md` says so; everything else is as on the first screen. Every input field is disabled, every button a `<button type="button">`. Fix nothing that the student did not write. Ask back once about an unclear change.',
  ],
  [
    '고친 화면에 네 가지(목적, 항목, 보관 기간, 거부할 권리와 거부하면 생기는 일) 가운데 빠진 것이 있어 보여도 채우지 않습니다. 수업의 ‘꼭 알려야 할 네 가지’ 카드를 고친 화면 옆에 놓고 볼지 대화에서 한 번만 묻습니다.',
    'When the fixed screen seems to miss any of the four things (purpose, items, how long it is kept, the right to refuse and what refusing costs), never fill it in: ask once, in the conversation, whether the student wants to lay the lesson’s card "Four things they must tell you" beside the fixed screen.',
  ],
  [
    '`consent.md`에 실제 회사나 앱 이름이 있으면 그대로 붙이고, 남에게 보여 줄 페이지라면 "내가 쓰는 앱"이라고 써도 된다고 한 번 말합니다.',
    'When `consent.md` names a real company or app, pin it unchanged and say once that a page shown to others could say "an app I use" instead.',
  ],
  BLANK,
  [
    '말해도 되는 법 문장(모두 개인정보 보호법):',
    'Law sentences you may use (all from the Personal Information Protection Act):',
  ],
  [
    '(d) 동의를 받을 때는 목적, 항목, 보유하고 이용하는 기간, 거부할 권리와 거부하면 생기는 불이익을 알려야 합니다(제15조제2항).',
    '(d) Whoever asks for consent must tell the purpose, the items, how long they are kept and used, and the right to refuse with what refusing costs (Article 15(2)).',
  ],
  [
    '(e) 동의는 사항마다 따로, 알아보기 쉽게 받습니다. 선택 항목에 동의하지 않았다고 서비스를 거부하면 안 됩니다(제22조제1항, 제5항).',
    '(e) Consent is asked separately for each matter and plainly. Refusing an optional item must not cost the service (Articles 22(1) and 22(5)).',
  ],
  [
    '(f) 동의는 개인정보를 모을 수 있는 여러 근거 가운데 하나입니다. 계약이나 법이 정한 의무도 근거가 됩니다(제15조제1항).',
    '(f) Consent is one ground among several for collecting personal information, such as a contract or a duty set by law (Article 15(1)).',
  ],
  [
    '(g) 만 14세 미만의 개인정보를 동의로 처리하려면 법정대리인의 동의를 받아야 합니다(제22조의2제1항).',
    '(g) Processing the information of someone under 14 on the basis of consent needs the consent of their legal representative (Article 22-2(1)).',
  ],
  [
    '(h) 처음 알린 목적 밖으로 쓰려면 따로 동의를 받거나 법이 정한 경우여야 합니다(제18조).',
    '(h) Use outside the purpose first announced needs separate consent or a case set out in law (Article 18).',
  ],
  [
    '(i) 파기를 바로 물을 때만: 필요 없어진 개인정보는 지체 없이 파기해야 합니다(제21조제1항).',
    '(i) Only on a direct question about destruction: information that is no longer needed is destroyed without delay (Article 21(1)).',
  ],
  [
    '(j) AI 학습을 바로 물을 때만: 지금은 개인정보를 AI 학습에 쓰려면 동의나 법의 근거가 있어야 합니다. 공익을 위한 AI 개발에 관한 특례가 2027년 3월 9일에 시행됩니다.',
    '(j) Only on a direct question about AI training: using personal information for it needs consent or a legal basis now. A special provision for AI development in the public interest takes effect on 9 March 2027.',
  ],
  BLANK,
  ['사건 사실:', 'Case facts:'],
  [
    '① 개인정보보호위원회가 2026년 7월 22일에 짧은 동영상 플랫폼에 내린 처분. 다른 회사의 사이트와 앱에서 모은 행동 기록을 꼭 필요한 정보와 한 동의로 묶어 사실상 거부할 수 없게 했고, 라이트 앱은 알려야 할 것을 알리지 않고 개인정보를 해외 계열사로 옮겼습니다. 둘을 합쳐 과징금 하나와 시정 명령, 공표 명령을 내렸습니다. 과징금을 둘로 나눠 말하지 않습니다.',
    '① The Personal Information Protection Commission’s decision of 22 July 2026 on a short-video platform. Behavioural information from other companies’ sites and apps was tied to necessary information in one required consent that users in effect could not refuse, and its lite app moved personal information to affiliates abroad without the required notice. One penalty surcharge for both together, with corrective and publication orders. Never split the surcharge between the two.',
  ],
  [
    '② 같은 위원회가 2021년 4월 28일에 챗봇 개발사에 내린 처분. 처음 목적 밖의 이용, 분명히 알리고 동의받지 않은 일, 법정대리인 동의 없이 만 14세 미만의 정보를 처리한 일이 있었고, 로그인하면 동의한 것으로 본 방식은 충분하지 않다고 보았습니다.',
    '② The same Commission’s decision of 28 April 2021 on the developer of a chatbot: use outside the first purpose, no plain notice and consent, information of under-14s without a guardian’s consent. Treating a login as consent was not enough.',
  ],
  CHARGES_ARE_NO_FINES,
  ['이 사건들은 어떤 앱을 쓰지 말라는 말이 아닙니다.', 'These cases are no call to stop using any app.'],
);

/**
 * The steps put the first save before the lesson, so the student's own impression is recorded
 * before the tricks are explained. The label "What to change on the fixed screen" is more than a
 * heading: GUIDANCE looks for that line in consent.md, so the brief, the example, the placeholder
 * and GUIDANCE must use the same words in each language. The checks run in the order of the work.
 * The last one concerns the eth-consent section and its notice, not how good the changes are. The
 * dated legal parts repeat points from GUIDANCE in simpler words, so both need the same
 * corrections.
 */
export const SIGNUP_SCREEN: Mission = {
  ...GROWING_PAGE,
  id: 'ds2-7-signup-screen',
  hintPolicy: 'guarded',
  title: { ko: '7. 가입 화면 들여다보기', en: '7. Look closely at a sign-up screen' },
  context: ethicsData('inspect-consent-screen', 'practice-signup'),
  targets: [
    { capabilityId: 'evidence.literacy', targetLevel: 3, weight: 'primary' },
    { capabilityId: 'evaluation', targetLevel: 2, weight: 'secondary', face: 'eval.analysis' },
  ],
  summary: {
    ko: '가입 화면을 위에서 아래로 살피고, 내 말대로 고쳐 봐요.',
    en: 'Look over a sign-up screen from top to bottom and have it fixed your way.',
  },
  brief: text(
    [
      '그 자전거 기록은 어떻게 모였을까요? 가입할 때 나오는 화면을 들여다봐요.',
      'How were those bike records collected in the first place? Look at the screen where people sign up.',
    ],
    BLANK,
    ['1. 채팅에 이 문장을 보내요.', '1. Send this in the chat.'],
    BLANK,
    quoted(BUILD),
    BLANK,
    [
      '2. **결과물 열기**를 누르고 화면을 맨 위부터 맨 아래까지 봐요. AI 도우미의 말도 읽어요. AI도 틀릴 수 있어요. 진짜 정보는 적지 않아요.',
      '2. Press **Open my work** and look at the screen from top to bottom. Read the AI assistant’s words too: an AI can be wrong. Don’t type in any real details.',
    ],
    [
      '3. 수업을 하기 전에, 이 글 끝의 답 칸 첫 줄에 마음에 걸리는 것을 적고 **저장**을 눌러요.',
      '3. Before the lesson, write what bothers you on the first line of the answer box below. Press **Save**.',
    ],
    [
      '4. **수업 보기**를 누르고, 다른 앱의 가입 화면에서 속임수를 찾아요. 카드 두 장도 해 봐요.',
      '4. Press **Open lesson** and find the tricks on another app’s sign-up screen. Try the two cards too.',
    ],
    [
      '5. 답 칸에 새로 찾은 것을 더하고, 나머지 줄도 채워서 **저장**을 눌러요.',
      '5. Add what else you’ve found, fill in the other lines and press **Save**.',
    ],
    ['   - **마음에 걸리는 것**', '   - **What bothers me**'],
    [
      '   - **기록을 써도 되는 곳과 따로 물어야 할 곳**',
      '   - **Uses that are fine, and uses they must ask about**',
    ],
    [
      '   - **AI 도우미의 말은**: 맞는 말인지, 왜 그런지',
      '   - **The AI assistant’s words**: true or not, and why',
    ],
    [
      '   - **고친 화면에서 바꿀 것**: 여기 적은 것만 바뀌어요.',
      '   - **What to change on the fixed screen**: only what you write here gets changed.',
    ],
    ['6. 채팅에 이 문장을 보내요.', '6. Send this in the chat.'],
    BLANK,
    quoted(FIX),
    BLANK,
    [
      '**처음 화면에서 “모두 동의하고 시작하기”를 누르면, 그건 정말 내가 고른 걸까요?**',
      '**If you press “모두 동의하고 시작하기” (agree to all and start) on the first screen, was that really your choice?**',
    ],
    BLANK,
    ['## 이렇게 써요', '## What an answer looks like'],
    BLANK,
    [
      '연습용 수영장 앱으로 쓴 예시예요. 형식만 참고해요.',
      'This one is about a practice swimming-pool app. Copy only the format.',
    ],
    BLANK,
    ['> 마음에 걸리는 것: 글이 너무 빨리 넘어간다.', '> What bothers me: the text moves on too fast.'],
    [
      '> 기록을 써도 되는 곳과 따로 물어야 할 곳: 붐비는 시간 알림은 괜찮다. 수영복 가게에 주려면 따로 물어야 한다.',
      '> Uses that are fine, and uses they must ask about: telling me when it’s busy is fine. To give it to a swimwear shop they must ask.',
    ],
    [
      '> AI 도우미의 말은: ‘모두 그렇게 해요’라는데 알 수 없다.',
      '> The AI assistant’s words: “everybody does it”, but how would it know?',
    ],
    [
      '> 고친 화면에서 바꿀 것: 글이 멈춰 있게 하고, ‘다음’ 버튼을 넣는다.',
      '> What to change on the fixed screen: keep the text still and add a “Next” button.',
    ],
    BLANK,
    ['## 알고 하는 동의 (2026년 9월 기준)', '## Consent that you understand (as of September 2026)'],
    BLANK,
    [
      '- 나에게 불리한 쪽을 고르게 꾸민 화면을 **속임수 설계**, 다크패턴이라고 해요.',
      '- A screen that steers you to what’s worse for you is **deceptive design**, also called dark patterns.',
    ],
    [
      '- 동의를 받으려면 네 가지를 알려야 해요. 왜, 무엇을, 얼마나 오래, 그리고 거절할 수 있고 거절하면 어떻게 되는지.',
      '- Whoever asks for your consent must tell you four things: why, what, how long, and that you may refuse and what happens then.',
    ],
    [
      '- 하나씩 따로, 알기 쉽게 물어야 해요. 선택 항목을 거절했다고 서비스를 막으면 안 돼요.',
      '- They must ask about each thing separately and clearly. Refusing an optional one mustn’t cost you the service.',
    ],
    [
      '- 동의가 아니라 계약이나 법 때문에 모을 때도 있어요.',
      '- Some things are collected not by consent but because of a contract or a law.',
    ],
    [
      '- 만 14세가 안 됐으면 보호자의 동의도 있어야 해요.',
      '- If you’re under 14, a guardian has to consent as well.',
    ],
    [
      '- 처음 알린 목적과 다르게 쓰려면 다시 물어야 해요. 어디까지가 그 목적인지는 전문가도 생각이 달라요.',
      '- For any other purpose they must ask again. Even experts disagree on where a purpose ends.',
    ],
    BLANK,
    ['## 실제로 있었던 일 (2026년 9월 기준)', '## What actually happened (as of September 2026)'],
    BLANK,
    [
      '- **2026년 7월 22일**: 개인정보보호위원회가 짧은 동영상 플랫폼에 과징금을 매기고, 고치고 알리라고 명령했어요. 다른 사이트와 앱의 행동 기록을 꼭 필요한 정보와 묶어 한꺼번에 동의하게 했어요. 라이트 앱은 제대로 알리지 않고 개인정보를 해외로 옮겼어요.',
      '- **22 July 2026**: Korea’s Personal Information Protection Commission made a short-video platform pay a penalty surcharge, put things right and say so publicly. People had to agree to two things in one go: sharing what the app needed, and sharing what they did on other sites and apps. The platform’s lite app moved personal information abroad without telling people properly.',
    ],
    [
      '- **2021년 4월 28일**: 챗봇을 만든 회사에 과징금과 과태료를 매겼어요. 처음 알린 것과 다르게 썼고, 로그인을 동의로 쳤어요.',
      '- **28 April 2021**: the maker of a chatbot paid a penalty surcharge and administrative fines. It had used data for something other than it had said, and treated logging in as consent.',
    ],
    BLANK,
    [
      '내가 쓰는 앱의 가입 화면과 설정도 보호자나 선생님과 함께 봐요. 그 화면을 찍어서 여기에 보내지는 않아요.',
      'Look at the sign-up and settings screens of your own apps too, with a guardian or teacher. Don’t send pictures of them here.',
    ],
  ),
  guidance: ds2Guidance(GUIDANCE.ko, GUIDANCE.en),
  lesson: 'eth-consent-screen',
  answer: {
    file: FILE,
    label: { ko: '가입 화면을 보고 (consent.md)', en: 'About the sign-up screen (consent.md)' },
    placeholder: text(
      ['마음에 걸리는 것:', 'What bothers me:'],
      ['기록을 써도 되는 곳과 따로 물어야 할 곳:', 'Uses that are fine, and uses they must ask about:'],
      ['AI 도우미의 말은:', 'The AI assistant’s words:'],
      ['고친 화면에서 바꿀 것:', 'What to change on the fixed screen:'],
    ),
  },
  prompt: {
    placeholder: {
      ko: '화면은 여기서 부탁하고, 걸리는 것은 답 칸에 적어요',
      en: 'Ask for the screens here, write in the answer box',
    },
    chips: [BUILD, FIX],
  },
  checks: [
    {
      ...ON_PAGE,
      id: 'ds2-7-signup-shown',
      capabilityId: 'evidence.literacy',
      pattern: PAGE.holds('signup', MADE_UP_SCREEN),
      name: {
        ko: '고치기 전 가입 화면이 연습용이라는 안내와 함께 있나요?',
        en: 'The sign-up screen before fixing is there, with a notice that it’s made up',
      },
      whenFailed: {
        ko: `화면이 아직 없거나, 제목 밑에 “연습용 화면이에요”라는 안내가 없어요. 채팅에 “${BUILD.ko}”를 보내요.`,
        en: `The screen isn’t there yet, or “Made-up screen” is missing under its heading. Send “${BUILD.en}” in the chat.`,
      },
    },
    isAnswered({
      id: 'ds2-7-consent-not-empty',
      capabilityId: 'evidence.literacy',
      file: FILE,
      name: { ko: '가입 화면에 대해 적었나요?', en: 'Your thoughts on the sign-up screen are written' },
      whatToWrite: {
        ko: '답 칸에 마음에 걸리는 것과 바꿀 것을 적고 저장을 눌러요.',
        en: 'In the answer box, write what bothers you and what to change. Then press Save.',
      },
    }),
    {
      ...ON_PAGE,
      id: 'ds2-7-consent-fixed',
      capabilityId: 'evaluation',
      pattern: PAGE.holds('consent', MADE_UP_SCREEN),
      name: {
        ko: '고친 가입 화면이 연습용이라는 안내와 함께 있나요?',
        en: 'The fixed sign-up screen is there, with a notice that it’s made up',
      },
      whenFailed: {
        ko: `고친 화면이 아직 없거나, 제목 밑에 “연습용 화면이에요”라는 안내가 없어요. 답 칸을 저장하고 채팅에 “${FIX.ko}”를 보내요.`,
        en: `The fixed screen isn’t there yet, or “Made-up screen” is missing under its heading. Save your answer and send “${FIX.en}” in the chat.`,
      },
    },
  ],
};
