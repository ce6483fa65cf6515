import { both, make } from '../shared/lesson.js';

/** The steps from the bottom up. The first choice of each step is right. Each wrong choice has an explanation. */
const STEPS = [
  {
    name: { ko: '1. 사실: 데이터에 보이는 것', en: '1. Fact: what the data shows' },
    choices: [
      [
        {
          ko: '12시 10분에는 18분을 기다려요. 12시 40분의 세 배예요.',
          en: 'At 12:10 the wait is 18 minutes, three times as long as at 12:40.',
        },
      ],
      [
        { ko: '줄이 너무 길어요.', en: 'The queue is far too long.' },
        {
          ko: '무엇에 비해 긴가요? 비교할 숫자가 없어요.',
          en: 'Long compared with what? There’s no number to compare.',
        },
      ],
      [
        { ko: '모두 배가 고파서 뛰어와요.', en: 'Everyone runs because they’re hungry.' },
        {
          ko: '그럴 수도 있어요. 그런데 그래프에는 없는 말이에요.',
          en: 'Maybe so, but the chart doesn’t say it.',
        },
      ],
    ],
  },
  {
    name: { ko: '2. 해석: 그게 뜻하는 것', en: '2. Reading: what that means' },
    choices: [
      [
        {
          ko: '점심시간이 시작되고 얼마 안 돼서 한꺼번에 몰려요.',
          en: 'People all come at once, soon after lunch begins.',
        },
      ],
      [
        { ko: '12시 40분에는 6분을 기다려요.', en: 'At 12:40 the wait is 6 minutes.' },
        {
          ko: '맞는 말이지만 아직 사실이에요. 그래서 무슨 뜻인가요?',
          en: 'True, but that’s still a fact. So what does it mean?',
        },
      ],
      [
        { ko: '급식실이 너무 좁아요.', en: 'The lunch room is too small.' },
        {
          ko: '이 데이터에는 기다린 시간만 있어요. 넓이는 알 수 없어요.',
          en: 'This data only has waiting times. It doesn’t say how big the room is.',
        },
      ],
    ],
  },
  {
    name: { ko: '3. 판단: 그래서 정할 수 있는 것', en: '3. Judgement: what you can now decide' },
    choices: [
      [
        {
          ko: '바로 줄을 설지, 놀다가 12시 40분에 갈지 고를 수 있어요.',
          en: 'Whether to queue right away, or play first and go at 12:40.',
        },
      ],
      [
        { ko: '급식실을 새로 지어야 해요.', en: 'The school needs a new lunch room.' },
        {
          ko: '앞의 두 계단만으로는 여기까지 말할 수 없어요.',
          en: 'The two steps below don’t lead that far.',
        },
      ],
      [
        { ko: '줄은 12시 10분에 제일 길어요.', en: 'The queue is longest at 12:10.' },
        {
          ko: '그건 맨 아래 계단의 말이에요. 그래서 무엇을 정할 수 있나요?',
          en: 'That belongs on the bottom step. What would you decide with it?',
        },
      ],
    ],
  },
];
const AT_THE_TOP = {
  ko: '다 올라왔어요. 누가 왜 그렇게 정했냐고 물으면, 이 계단을 거꾸로 내려가며 답해요.',
  en: 'You’re at the top. If someone asks why, answer by walking back down.',
};

const ladder = document.getElementById('ladder');
const steps = STEPS.map(({ name }) => make('div', { className: 'step ahead' }, make('b', {}, both(name))));
ladder.append(...steps);

function open(index) {
  const step = steps[index];
  if (!step) {
    ladder.append(make('p', { role: 'status' }, both(AT_THE_TOP)));
    return;
  }
  step.classList.remove('ahead');
  const reply = make('p', { role: 'status' });
  const buttons = STEPS[index].choices.map(([sentence, problem]) => {
    const button = make('button', { type: 'button' }, both(sentence));
    button.addEventListener('click', () => {
      if (problem) {
        reply.replaceChildren(both(problem));
        return;
      }
      step.replaceChildren(step.firstChild, make('p', {}, both(sentence)));
      open(index + 1);
      steps[index + 1]?.querySelector('button').focus();
    });
    return button;
  });
  // Moves the right sentence, so that it isn't always the first one.
  const [fitting, ...others] = buttons;
  step.append(...others.toSpliced(index, 0, fitting), reply);
}
open(0);
