import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';
import type { Check, Mission } from '../../form/mission';
import { NOT_EMPTY } from '../../form/patterns';
import { BLANK, type Line, text } from '../../form/text';

/** Common fields of all missions. Hints are open, because students who don't know the right words would get stuck. */
export const SHARED = {
  specVersion: 1,
  hintPolicy: 'open',
  scaffold: { maxLevel: 'S2', autonomy: 'A3' },
} as const satisfies Partial<Mission>;

type Target = Mission['targets'][number];
export const ASKING: Target = { capabilityId: 'workflow.prompt', targetLevel: 4, weight: 'primary' };
export const CHECKING: Target = { capabilityId: 'evaluation', targetLevel: 3, weight: 'secondary' };

/** A text that the student writes in the answer box. */
export interface OwnText {
  id: string;
  file: string;
  /** The Korean word must end in a vowel, to fit the particle after it. */
  name: LocalizedLabel;
  whatToWrite: LocalizedLabel;
}

export function isSaved({ id, file, name, whatToWrite }: OwnText): Check {
  return {
    id: `wrote-the-${id}`,
    capabilityId: 'workflow.prompt',
    type: 'artifact_exists',
    target: file,
    name: { ko: `${name.ko}를 저장했나요?`, en: `The ${name.en} is saved` },
    whenFailed: {
      ko: `아직 ${file}가 없어요. ${whatToWrite.ko}`,
      en: `There’s no ${file} yet. ${whatToWrite.en}`,
    },
  };
}

/** Checks that there is text, but not how much or how well the student wrote. */
export function isNotEmpty({ id, file, name, whatToWrite }: OwnText): Check {
  return {
    id: `${id}-not-empty`,
    capabilityId: 'workflow.prompt',
    type: 'file_state',
    target: file,
    pattern: NOT_EMPTY,
    name: { ko: `${name.ko}에 글이 있나요?`, en: `The ${name.en} has text in it` },
    whenFailed: {
      ko: `${file}에 아직 글이 없어요. ${whatToWrite.ko}`,
      en: `${file} is still empty. ${whatToWrite.en}`,
    },
  };
}

export function stillRuns(capabilityId: 'workflow.prompt' | 'evaluation'): Check {
  return {
    id: 'still-runs',
    capabilityId,
    type: 'artifact_exists',
    target: 'index.html',
    name: { ko: '게임 파일이 그대로 있나요?', en: 'The game file is still there' },
    whenFailed: {
      ko: 'index.html이 사라졌어요. 새로 만들지 말고, AI에게 index.html을 되돌려 달라고 해요.',
      en: 'index.html is gone. Ask the AI to bring index.html back, not to build a new game.',
    },
  };
}

/** Ends the guidance of every mission that changes an existing game. */
export const KEEP_THE_GAME = text(
  [
    '무엇이 어색한지 찾고 무엇을 바꿀지 정하는 사람은 학생입니다. 학생이 말하기 전에는 문제를 짚어 주거나 고칠 점을 권하지 않습니다.',
    'The student finds what is off and decides what changes. Before the student has spoken, point out no problem and suggest no improvement.',
  ],
  BLANK,
  [
    '적힌 것만 반영합니다. 이미 되는 기능, 모습, 조작, 느낌은 그대로 둡니다. 게임을 새로 만들지 말고 프로젝트 맨 위의 `index.html`을 고칩니다. `.history` 폴더는 읽거나 인용하거나 바꾸거나 지우지 않습니다.',
    'Apply what is written and nothing more. Keep the features, the look, the controls and the feel that are there. Edit the `index.html` at the top of the project; do not build the game anew. Do not read, quote, change or delete the `.history` folder.',
  ],
  BLANK,
  [
    '끝나면 바꾼 것을 짧게 말하고, 게임을 해 보는 일은 학생에게 맡깁니다.',
    'When done, say briefly what changed, and leave playing the game to the student.',
  ],
);

export const ASK_BACK: Line = [
  '무엇을 고치면 좋을지 물으면, 해 보면서 무엇이 걸렸는지 먼저 되묻습니다.',
  'Asked what could be better, first ask back what the student noticed while playing.',
];
