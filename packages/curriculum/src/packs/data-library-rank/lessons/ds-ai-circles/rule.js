/*
 * Shows two ways to get an ad filter that counts exclamation marks: the student sets the limit, or
 * the computer derives it from messages the student has judged. Both ways draw the same messages
 * into one list and share one score element, so switching redraws them. Judgements are kept in a
 * map that outlives the switch, and each new one makes the computer work out its limit again.
 */
import { chooseOne } from '../shared/choices.js';
import { both, make } from '../shared/lesson.js';

const MESSAGES = [
  { text: { ko: '오늘만 반값!!!!!', en: 'Half price today only!!!!!' }, isAd: true },
  { text: { ko: '나 집에 도착했어', en: 'I’m home' }, isAd: false },
  { text: { ko: '생일 축하해!!', en: 'Happy birthday!!' }, isAd: false },
  { text: { ko: '지금 누르면 선물!!!!', en: 'Click now for a gift!!!!' }, isAd: true },
  { text: { ko: '우리 반이 이겼어!!!', en: 'Our class won!!!' }, isAd: false },
  { text: { ko: '놓치면 후회!!!!!!', en: 'Don’t miss out!!!!!!' }, isAd: true },
].map((message) => ({ ...message, marks: message.text.en.match(/!*$/)[0].length }));

const AD = { ko: '광고', en: 'Ad' };
const NO_AD = { ko: '광고 아님', en: 'Not an ad' };
const GUESSES_AD = { ko: '컴퓨터 생각: 광고', en: 'The computer’s guess: an ad' };
const GUESSES_NO_AD = { ko: '컴퓨터 생각: 광고 아님', en: 'The computer’s guess: not an ad' };
const NO_RULE_YET = {
  ko: '컴퓨터는 아직 아무 규칙도 몰라요.',
  en: 'The computer doesn’t know any rule yet.',
};

const limit = document.getElementById('limit');
const list = document.getElementById('messages');
const score = document.getElementById('score');

/** The student's judgements: maps a message to whether the student calls it an ad. */
const judged = new Map();

/** Returns the limit that sorts the most examples correctly. If several do, returns the smallest. */
function ruleFrom(examples) {
  const isRight = (from) => examples.filter(([{ marks }, isAd]) => marks >= from === isAd).length;
  // The strict comparison keeps the smaller limit on a tie. With one example, two marks and not an
  // ad, limits 1 and 2 are wrong and 3 is the first right one, so the result is 3. Limit 7 is
  // above the highest count, so “nothing is an ad” can be learned too.
  return [1, 2, 3, 4, 5, 6, 7].reduce((best, from) => (isRight(from) > isRight(best) ? from : best));
}

function item({ text, marks }, isAd, ...rest) {
  const count = { ko: `느낌표 ${marks}개`, en: `“!” × ${marks}` };
  return make(
    'li',
    { className: isAd ? 'ad' : '' },
    make('span', {}, both(text)),
    make('small', { className: 'muted' }, both(count)),
    ...rest,
  );
}

function showPeoplesRule() {
  const from = Number(limit.value);
  document.getElementById('limit-now').textContent = from;
  list.replaceChildren(
    ...MESSAGES.map((message) => {
      const isAd = message.marks >= from;
      const isRight = isAd === message.isAd;
      const verdict = make('b', { className: isRight ? '' : 'wrong' }, both(isAd ? AD : NO_AD));
      if (!isRight) verdict.append(' ', both({ ko: '(틀렸어요)', en: '(wrong)' }));
      return item(message, isAd, verdict);
    }),
  );
  const right = MESSAGES.filter(({ marks, isAd }) => marks >= from === isAd).length;
  score.replaceChildren(
    both({
      ko: `${MESSAGES.length}개 가운데 ${right}개를 맞혔어요.`,
      en: `${right} of ${MESSAGES.length} are right.`,
    }),
  );
}

function showExamples() {
  const from = ruleFrom([...judged]);
  const rule = {
    ko: `컴퓨터가 찾은 규칙: 느낌표가 ${from}개 이상이면 광고 (예시 ${judged.size}개)`,
    en: `The rule the computer found: “!” × ${from} or more is an ad (examples: ${judged.size})`,
  };
  document.getElementById('found').replaceChildren(both(judged.size === 0 ? NO_RULE_YET : rule));
  list.replaceChildren(
    ...MESSAGES.map((message) => {
      const answers = make('span', { className: 'row' });
      for (const [isAd, name] of [
        [true, AD],
        [false, NO_AD],
      ]) {
        const button = make('button', { type: 'button' }, both(name));
        // A message without a judgement gives undefined, which equals neither true nor false, so
        // neither of its buttons is pressed.
        button.setAttribute('aria-pressed', String(judged.get(message) === isAd));
        button.addEventListener('click', () => judge(message, isAd));
        answers.append(button);
      }
      // Guesses appear just for messages the student hasn't judged, and not before the first
      // example, when ruleFrom would return 1 without any evidence.
      if (judged.size === 0 || judged.has(message)) return item(message, judged.get(message), answers);
      const guess = message.marks >= from;
      return item(message, guess, answers, make('small', {}, both(guess ? GUESSES_AD : GUESSES_NO_AD)));
    }),
  );
  score.replaceChildren();
}

function judge(message, isAd) {
  judged.set(message, isAd);
  showExamples();
  // The redraw has replaced the clicked button, so the focus would be lost. The list follows the
  // order of MESSAGES, so the index leads to the new button for the same answer.
  list.children[MESSAGES.indexOf(message)].querySelector('[aria-pressed="true"]').focus();
}

limit.addEventListener('input', showPeoplesRule);
chooseOne(
  document.getElementById('ways'),
  [
    { name: { ko: '내가 규칙 정하기', en: 'I set the rule' }, part: 'by-people', show: showPeoplesRule },
    { name: { ko: '예시 보여 주기', en: 'I show examples' }, part: 'from-examples', show: showExamples },
  ],
  ({ part, show }) => {
    for (const id of ['by-people', 'from-examples']) document.getElementById(id).hidden = id !== part;
    show();
  },
);
