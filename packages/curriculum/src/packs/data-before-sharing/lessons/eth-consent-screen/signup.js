/*
 * Runs three small exercises about consent: finding tricks on a made-up sign-up screen, picking
 * the four things people must be told, and judging whether a use of an address fits its purpose.
 * Each exercise builds its buttons from a list of texts when the script loads and answers clicks
 * by replacing text next to them. Progress is kept in the page and in one set, so a reload starts
 * afresh. The lesson's HTML has to supply the elements that are looked up by id here.
 */
import { both, make } from '../shared/lesson.js';

/** The parts of the screen, from top to bottom. Each part has either a `trick` or a reason why it is `fine`. */
const PARTS = [
  {
    look: 'title',
    text: { ko: '연습용 간식 앱', en: 'Practice snack app' },
    fine: { ko: '앱의 이름이에요. 떠미는 말은 없어요.', en: 'That’s the app’s name. No nudge here.' },
  },
  {
    look: 'hurry',
    text: { ko: '04:59 안에 가입 안 하면 쿠폰이 사라져요!', en: 'Sign up within 04:59 or lose your coupon!' },
    trick: {
      ko: '재촉하기: 생각할 틈을 안 줘요.',
      en: 'False urgency: it leaves you no time to think.',
    },
  },
  {
    text: { ko: '주소 (간식을 가져다드리는 데만 써요)', en: 'Address (only used to bring you snacks)' },
    fine: {
      ko: '왜 받는지 바로 옆에 적혀 있어요.',
      en: 'It says right there what the address is for.',
    },
  },
  {
    text: { ko: '☑ 광고 문자를 받을게요', en: '☑ Send me adverts' },
    trick: {
      ko: '미리 체크하기: 고르지 않았는데 고른 것이 돼요.',
      en: 'Pre-ticked box: it counts as your choice, but you never chose.',
    },
  },
  {
    text: {
      ko: '☐ 내 정보를 다른 가게에 주지 않는 걸 원하지 않아요',
      en: '☐ I don’t want my details not to be given to other shops',
    },
    trick: {
      ko: '헷갈리는 말: 체크하면 준다는 건지 안 준다는 건지 모르게 써요.',
      en: 'Trick wording: you can’t tell whether a tick means yes or no.',
    },
  },
  {
    look: 'big',
    text: { ko: '다 좋아요!', en: 'Yes to everything!' },
    trick: {
      ko: '한쪽만 크게: 앱이 바라는 버튼만 눈에 띄어요.',
      en: 'One big button: only the answer that the app wants stands out.',
    },
  },
  {
    look: 'tiny',
    text: { ko: '아니요, 나는 배고픈 게 좋아요', en: 'No, I like being hungry' },
    trick: {
      ko: '미안하게 만들기: 거절하면 바보 같아 보이게 써요.',
      en: 'Guilt-tripping: saying no is made to look silly.',
    },
  },
];
/**
 * Five of the seven parts carry a trick; the title and the address are fine. Counting them here
 * keeps the progress text right when parts are added.
 */
const TRICKS = PARTS.filter(({ trick }) => trick).length;

const tricks = document.getElementById('tricks');
const said = document.getElementById('said');

/**
 * Uses the length of the visible list as the score, so there is no separate counter to keep in
 * step. This needs exactly one list item per trick found.
 */
function tellFound() {
  const found = tricks.children.length;
  document.getElementById('found').replaceChildren(
    both(
      found === TRICKS
        ? {
            ko: '다 찾았어요. 이런 화면을 속임수 설계라고 해요.',
            en: 'You’ve found them all. Screens like this are called deceptive design.',
          }
        : { ko: `찾은 속임수: ${TRICKS}개 중 ${found}개`, en: `Tricks found: ${found} of ${TRICKS}` },
    ),
  );
}

document.getElementById('screen').append(
  ...PARTS.map(({ look = '', text, trick, fine }) => {
    const part = make('button', { type: 'button', className: look }, both(text));
    part.addEventListener('click', () => {
      // Clicking a fine part shows its reason; clicking a trick clears the reason left from an
      // earlier click.
      said.replaceChildren(...(fine ? [both(fine)] : []));
      // The class marks a trick as already listed. Without this test a second click would add it
      // again, and the count could reach five with tricks still unfound.
      if (!trick || part.classList.contains('caught')) return;
      part.classList.add('caught');
      tricks.append(make('li', {}, both(trick)));
      tellFound();
    });
    return part;
  }),
);
// Shows "0 of 5" before the first click.
tellFound();

/**
 * Four entries are marked as due, and the verdict counts on that number. The others leave the mark
 * out, which filters the same as false.
 */
const THINGS = [
  { name: { ko: '왜 모으는지', en: 'Why they collect it' }, isDue: true },
  { name: { ko: '앱이 받은 상', en: 'Prizes the app has won' } },
  { name: { ko: '얼마나 오래 두는지', en: 'How long they keep it' }, isDue: true },
  { name: { ko: '몇 명이 가입했는지', en: 'How many people have joined' } },
  { name: { ko: '무엇을 모으는지', en: 'What they collect' }, isDue: true },
  { name: { ko: '다음에 나올 기능', en: 'What’s coming next' } },
  {
    name: {
      ko: '거절할 수 있는지, 거절하면 어떻게 되는지',
      en: 'That you may refuse, and what happens then',
    },
    isDue: true,
  },
];
const picked = new Set();

document.getElementById('things').append(
  ...THINGS.map((thing) => {
    const button = make('button', { type: 'button', ariaPressed: 'false' }, both(thing.name));
    button.addEventListener('click', () => {
      // `delete` returns true if the entry was in the set, so one line both removes a picked entry
      // and adds an unpicked one.
      if (!picked.delete(thing)) picked.add(thing);
      button.ariaPressed = String(picked.has(thing));
      const due = [...picked].filter(({ isDue }) => isDue).length;
      // The verdict appears at exactly four picks. A third or a fifth pick leaves the line empty,
      // so students settle on four before they get a reply.
      document.getElementById('picked').replaceChildren(...(picked.size === 4 ? [both(verdictOn(due))] : []));
    });
    return button;
  }),
);

/**
 * Can stand below the code that uses it because the click handlers run after the whole script has
 * loaded. With three due entries among the four picks it says that 3 are right and invites a swap.
 */
const verdictOn = (due) =>
  due === 4
    ? {
        ko: '맞아요. 이 네 가지를 알아야 알고 하는 동의예요.',
        en: 'Right. Once you know these four, you know what you’re agreeing to.',
      }
    : {
        ko: `네 개 중 ${due}개가 맞아요. 바꿔서 다시 골라 봐요.`,
        en: `${due} of your four are right. Swap some and try again.`,
      };

/** Uses of the address, with a reply to each answer. Both answers to the last use are acceptable. */
const USES = [
  {
    text: { ko: '배달하는 사람에게 길을 알려 준다.', en: 'Show the way to whoever delivers the snacks.' },
    inside: {
      ko: '목적에 맞아요. 간식을 가져다주려면 필요해요.',
      en: 'It fits. The snacks can’t get to you without it.',
    },
    outside: {
      ko: '다시 볼까요? 간식을 가져다주려면 필요해요.',
      en: 'Look again. The snacks can’t get to you without it.',
    },
  },
  {
    text: {
      ko: '근처 학원에 광고 보낼 주소로 준다.',
      en: 'Give it to a tutoring school nearby, for adverts.',
    },
    inside: {
      ko: '다시 볼까요? 광고는 간식 배달이 아니에요. 따로 물어야 해요.',
      en: 'Look again. Adverts aren’t snacks. They must ask you again.',
    },
    outside: { ko: '목적과 달라요. 따로 물어야 해요.', en: 'It doesn’t fit. They must ask you again.' },
  },
  {
    text: {
      ko: '간식이 늦은 날, 그 주소로 사과 편지를 보낸다.',
      en: 'Send a letter saying sorry when the snacks were late.',
    },
    inside: {
      ko: '그렇게 볼 수도 있어요. 전문가도 생각이 갈려요.',
      en: 'You can see it that way. Even experts disagree.',
    },
    outside: {
      ko: '그렇게 볼 수도 있어요. 전문가도 생각이 갈려요.',
      en: 'You can see it that way. Even experts disagree.',
    },
  },
];
/**
 * The keys are also the names of the replies in each use, looked up with `use[side]`, so renaming
 * one means renaming it in `USES` as well.
 */
const SIDES = { inside: { ko: '맞아요', en: 'It fits' }, outside: { ko: '달라요', en: 'It doesn’t' } };

document.getElementById('uses').append(
  ...USES.map((use) => {
    // Created empty together with the buttons, because a live region has to be in the page before
    // its text changes for a screen reader to announce the reply.
    const answer = make('p', { ariaLive: 'polite' });
    const buttons = Object.entries(SIDES).map(([side, name]) => {
      const button = make('button', { type: 'button', ariaPressed: 'false' }, both(name));
      button.addEventListener('click', () => {
        // Sets both buttons on each click, so one answer per use is pressed at a time and a
        // student can change their mind.
        for (const one of buttons) one.ariaPressed = String(one === button);
        answer.replaceChildren(both(use[side]));
      });
      return button;
    });
    return make(
      'div',
      { className: 'use' },
      make('p', {}, both(use.text)),
      make('div', { className: 'row' }, ...buttons),
      answer,
    );
  }),
);

/** Shows the lesson. Before that, students look for tricks on their own. */
document.getElementById('start').addEventListener('click', () => {
  // Hides the opening part and reveals the other direct children of `main`. Focus moves
  // afterwards, since a hidden button can't receive it, and lands on the first part of the
  // practice screen for keyboard users.
  for (const part of document.querySelectorAll('main > *')) part.hidden = part.id === 'before';
  document.querySelector('#screen button')?.focus();
});
