import type { Mission } from '../../form/mission';
import { BLANK, text } from '../../form/text';
import { minecraftContext } from './context';
import { isNotEmpty, isSaved, type OwnText, SHARED } from './shared';

const GAP: OwnText = {
  id: 'gap',
  file: 'wish.md',
  name: { ko: '빠진 것 메모', en: 'note on what’s missing' },
  whatToWrite: {
    ko: '게임을 해 보고, 빠진 것을 답 칸에 적은 다음 저장을 눌러요. 한 단어도 괜찮아요.',
    en: 'Play the game. In the answer box, write what’s missing, then press Save. One word will do.',
  },
};

export const WHAT_IS_MISSING: Mission = {
  ...SHARED,
  id: 'mb-2-what-is-missing',
  title: { ko: '2. 무엇이 빠졌는지 쓰기', en: "2. Name what's missing" },
  context: minecraftContext('name-the-gap'),
  targets: [{ capabilityId: 'workflow.prompt', targetLevel: 3, weight: 'primary' }],
  summary: {
    ko: '첫 게임을 다시 해 보고, 빠진 것을 내 말로 적어요.',
    en: 'Play your first game again and write down what’s missing.',
  },
  brief: text(
    ['첫 게임에는 무엇이 빠졌나요?', 'What’s missing from your first game?'],
    BLANK,
    [
      '1. 게임을 1분만 더 해 봐요. 안 보이면 **결과물 열기**를 눌러요.',
      '1. Play for one more minute. Can’t see the game? Press **Open my work**.',
    ],
    [
      '2. 떠올렸던 게임과 다른 점을 아래 답 칸에 적고 **저장**을 눌러요. 한 단어도 괜찮아요.',
      '2. In the answer box below, write how it differs from the game you had in mind, then press **Save**. One word will do.',
    ],
    BLANK,
    [
      '아직 고치지는 않아요. 다음 미션에서 이 메모를 보며 게임을 다시 만들어요.',
      'Don’t fix anything yet. In the next mission you’ll build the game again, with this note beside you.',
    ],
  ),
  guidance: text(
    [
      '이 미션에서 학생은 첫 게임에 무엇이 빠졌는지 스스로 찾아 자기 말로 적습니다.',
      'In this mission the student finds what the first game lacks and writes it down in their own words.',
    ],
    BLANK,
    [
      '빠진 것의 목록을 대신 쓰지 않습니다. 써 달라고 하면 떠올렸던 게임과 무엇이 달랐는지 먼저 묻고, 학생이 말한 것만 다듬어 채팅에 보여 줍니다.',
      'Do not write the list. Asked to, first ask how the game differs from the one the student had in mind, then tidy up only what the student said and show it in the chat.',
    ],
    BLANK,
    [
      '게임을 고치거나 다시 만들지 않습니다. 그래도 해 달라고 하면 다음 미션에서 할 일이라고 한 문장으로 말합니다.',
      'Neither fix nor rebuild the game. Asked to, say in one sentence that this is the next mission’s work.',
    ],
    BLANK,
    [
      '`index.html`과 `wish.md`는 읽을 수 있지만 바꾸지 않습니다.',
      'You may read `index.html` and `wish.md`, but change neither.',
    ],
  ),
  answer: {
    file: GAP.file,
    label: { ko: '무엇이 빠졌나요?', en: 'What’s missing?' },
    placeholder: { ko: '예: 공이 너무 빨라서 칠 수가 없어요.', en: 'Example: The ball is too fast to hit.' },
  },
  prompt: {
    placeholder: {
      ko: '빠진 것은 답 칸에, 게임에 대한 질문은 여기에',
      en: 'Notes go in the answer box, questions go here',
    },
    chips: [
      { ko: '게임을 다시 열어 줘', en: 'Open the game again' },
      { ko: '이 게임은 어떻게 하는 거야?', en: 'How do I play this game?' },
    ],
  },
  checks: [isSaved(GAP), isNotEmpty(GAP)],
};
