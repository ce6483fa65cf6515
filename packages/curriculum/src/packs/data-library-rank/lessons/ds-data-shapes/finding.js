/*
 * Plays a search for the number of loans in several records, revealing the computer's answers one
 * after another. A click resets the records and starts their timers, and the last timer unlocks
 * the button and shows the conclusion.
 */
import { both } from '../shared/lesson.js';

const LOOK_MS = 700;

/** The computer's answer for each record, in page order. */
const ANSWERS = [
  { ko: '‘대출’ 칸이 있어요. 1240이에요.', en: 'There’s a column “loans”. It’s 1240.' },
  { ko: '‘대출’ 이름표가 있어요. 1240이에요.', en: 'There’s a name tag “loans”. It’s 1240.' },
  {
    ko: '‘대출’이라는 말이 없어요. 수가 두 개인데 어느 쪽인가요?',
    en: 'The word “loans” isn’t here. There are two numbers. Which one is it?',
  },
];

const find = document.getElementById('find');
const records = [...document.getElementById('records').children];

find.addEventListener('click', () => {
  if (find.ariaDisabled) return;
  find.ariaDisabled = 'true'; // a disabled button would lose the focus
  for (const [index, record] of records.entries()) {
    record.classList.remove('asked');
    record.querySelector('.answer').replaceChildren('…');
    // All timers start at once, so the growing delay creates the sequence: 700, 1400, then 2100
    // ms.
    setTimeout(
      () => {
        record.classList.add('asked');
        record.querySelector('.answer').replaceChildren(both(ANSWERS[index]));
        if (index < records.length - 1) return;
        find.ariaDisabled = null;
        document.getElementById('found').hidden = false;
      },
      LOOK_MS * (index + 1),
    );
  }
});
