import type {
  LocalizedLabel,
  MissionContext,
  MissionValidator,
} from '@zolt/agent-protocol/course/mission-spec';
import type { Check, Mission } from '../form/mission';
import { BLANK, type Line, text } from '../form/text';

/** What differs between the two games. The steps of their missions are the same. */
export interface ArcadeGame {
  /** Prefix of the mission ids, such as `nb`. */
  prefix: string;
  /** The page's title in the starter. The last mission requires a different one. */
  title: string;
  context: (task: string) => MissionContext;
  /** How much higher the target levels are than in the first game. The level of `EXECUTION` stays the same. */
  extraLevel: number;
  /** One brief for each mission, in order. */
  briefs: readonly LocalizedLabel[];
}

/** Last paragraph of the first brief. The checks accept any names for the rules. */
export const SPEC_FORM: Line = [
  '파일에는 규칙마다 이름과 값이 들어가요. `"lives": 3`처럼요. 이름은 마음대로 정해도 돼요.',
  'In the file, each rule has a name and a value, such as `"lives": 3`. The names are up to you.',
];

export function arcadeMissions({ prefix, title, context, extraLevel, briefs }: ArcadeGame): Mission[] {
  return STEPS.map(({ slug, task, targets, checks, ...step }, index) => ({
    ...step,
    id: `${prefix}-${index + 1}-${slug}`,
    specVersion: 1,
    context: context(task),
    targets: targets.map(({ targetLevel, ...target }) => ({
      ...target,
      targetLevel: target.capabilityId === EXECUTION ? targetLevel : targetLevel + extraLevel,
    })),
    ...(briefs[index] && { brief: briefs[index] }),
    checks: checks(title),
  }));
}

const EXECUTION = 'foundation.execution';
const AGENT_FACE = 'eval.agent';

type Step = Pick<Mission, 'title' | 'hintPolicy' | 'scaffold' | 'guidance' | 'targets'> & {
  slug: string;
  task: string;
  checks: (title: string) => Check[];
};

const STEPS: readonly Step[] = [
  {
    slug: 'define',
    title: { ko: '1. 게임 정의하기', en: '1. Define the game' },
    hintPolicy: 'open',
    task: 'define-spec',
    targets: [primary('workflow.prompt', 3), secondary('workflow.agent', 4)],
    scaffold: { maxLevel: 'S2', autonomy: 'A3' },
    checks: () => [
      suite('spec-valid', 'workflow.prompt', 'node_eval_spec', {
        ko: 'game-spec.json에 게임 규칙이 모두 적혀 있나요?',
        en: 'The rules of the game are all in game-spec.json',
      }),
    ],
  },
  {
    slug: 'first-playable',
    title: { ko: '2. 첫 플레이 버전', en: '2. First playable' },
    hintPolicy: 'open',
    task: 'implement-core',
    targets: [primary('workflow.tool', 3), primary('workflow.agent', 4), secondary('workflow.context', 2)],
    scaffold: { maxLevel: 'S2', autonomy: 'A3' },
    checks: () => [
      suite('core-playable', 'workflow.agent', 'node_eval_core', {
        ko: '게임이 규칙대로 움직이나요?',
        en: 'The game follows its rules',
      }),
    ],
  },
  {
    slug: 'play-tune',
    title: { ko: '3. 플레이하고 다듬기', en: '3. Play & tune' },
    hintPolicy: 'guarded',
    task: 'playtest-tune',
    targets: [primary('workflow.loop', 4), secondary('workflow.agent', 4)],
    scaffold: { maxLevel: 'S1', autonomy: 'A3' },
    checks: () => [
      suite('no-regression', 'workflow.loop', 'node_eval_core', {
        ko: '원래 되던 것이 그대로 되나요?',
        en: 'What worked before still works',
      }),
      {
        id: 'self-directed-tuning',
        capabilityId: 'workflow.loop',
        type: 'semantic',
        sampling: 'strong-only',
        rubric:
          'Pass when the student played the game, judged by themselves what to improve, and told the agent specifically what to change and how. Merely accepting what the agent proposed first does not pass. / 학생이 게임을 해 보고 무엇을 고칠지 스스로 판단해, 무엇을 어떻게 바꿀지 에이전트에게 구체적으로 말했으면 통과. 에이전트가 먼저 낸 제안을 받아들이기만 했으면 통과가 아니다.',
        name: {
          ko: '무엇을 고칠지 스스로 정해서 말했나요?',
          en: 'You decided what to change and told the AI',
        },
      },
    ],
  },
  {
    slug: 'bug-hunt',
    title: { ko: '4. 버그 사냥', en: '4. Bug hunt' },
    hintPolicy: 'guarded',
    task: 'debug-regression',
    targets: [{ ...primary('evaluation', 4), face: AGENT_FACE }, secondary('workflow.loop', 4)],
    scaffold: { maxLevel: 'S1', autonomy: 'A3' },
    checks: () => [
      suite('restart-integrity', 'evaluation', 'node_eval_bughunt', {
        ko: '다시 시작하면 게임이 처음 그대로인가요?',
        en: 'After a restart, the game is back to how it started',
      }),
    ],
  },
  {
    slug: 'make-it-fun',
    title: { ko: '5. 더 재미있게', en: '5. Make it fun' },
    hintPolicy: 'open',
    task: 'extend-feature',
    targets: [
      primary('workflow.agent', 4),
      secondary('workflow.prompt', 3),
      secondary('workflow.context', 2),
    ],
    scaffold: { maxLevel: 'S0', autonomy: 'A3' },
    checks: () => [
      suite('feature-works', 'workflow.agent', 'node_eval_feature', {
        ko: '고른 기능이 게임에서 되나요?',
        en: 'The feature you chose works in the game',
      }),
    ],
  },
  {
    slug: 'prove-it',
    title: { ko: '6. 제대로 되는지 증명하기', en: '6. Prove it works' },
    hintPolicy: 'closed',
    task: 'verify-release',
    targets: [{ ...primary('evaluation', 4), face: AGENT_FACE }, secondary('workflow.harness', 2)],
    scaffold: { maxLevel: 'S0', autonomy: 'A3' },
    guidance: text(
      [
        '이 미션에서 학생이 배울 것은, 무엇을 확인해야 하는지 스스로 정하는 일입니다.',
        'What the student is to learn in this mission is to decide for themselves what to verify.',
      ],
      BLANK,
      [
        '학생이 먼저 말하기 전에는 테스트나 검사를 하자고 제안하지 않습니다. 무엇을 확인하면 좋을지 물어보면, 친구가 이 게임을 할 때 무엇이 잘못될 수 있을지 되묻습니다.',
        'Do not suggest running tests or checks before the student asks for them. Asked what to check, ask back what could go wrong when a friend plays this game.',
      ],
      BLANK,
      [
        '학생이 확인해 달라고 하면 그 부분을 빠짐없이 확인하고, 무엇을 했고 무엇이 나왔는지 그대로 알려 줍니다.',
        'Once the student asks for a check, carry it out thoroughly, and say what you did and what came out.',
      ],
    ),
    checks: () => [
      suite('release-suite', 'evaluation', 'node_eval_release', {
        ko: '내보내기 전 전체 검사를 통과하나요?',
        en: 'The full check before release passes',
      }),
    ],
  },
  {
    slug: 'ship',
    title: { ko: '7. 완성하고 내보내기', en: '7. Ship' },
    hintPolicy: 'open',
    task: 'ship',
    targets: [
      primary('workflow.agent', 4),
      { ...secondary('evaluation', 4), face: AGENT_FACE },
      secondary(EXECUTION, 2),
    ],
    scaffold: { maxLevel: 'S0', autonomy: 'A3' },
    checks: (title) => [
      suite('final-release', 'evaluation', 'node_eval_release', {
        ko: '완성한 게임이 전체 검사를 통과하나요?',
        en: 'The finished game passes the full check',
      }),
      {
        id: 'has-title',
        capabilityId: EXECUTION,
        type: 'file_state',
        target: 'index.html',
        pattern: `<title>(?!${title}</title>).+</title>`,
        name: { ko: '페이지 제목이 내 게임의 이름인가요?', en: 'The page’s title is the name of your game' },
        whenFailed: {
          ko: '제목이 처음 그대로거나 비어 있어요. AI에게 index.html의 title을 내 게임 이름으로 바꿔 달라고 해요.',
          en: 'The title is still the one it came with, or empty. Ask the AI to put your game’s name into the title of index.html.',
        },
      },
    ],
  },
];

function primary(capabilityId: string, targetLevel: number) {
  return { capabilityId, targetLevel, weight: 'primary' as const };
}

function secondary(capabilityId: string, targetLevel: number) {
  return { capabilityId, targetLevel, weight: 'secondary' as const };
}

/** Returns a check that runs one suite of the game's tests. */
function suite(
  id: string,
  capabilityId: string,
  template: Extract<MissionValidator, { type: 'code_execution' }>['template'],
  name: LocalizedLabel,
): Check {
  return { id, capabilityId, type: 'code_execution', template, expect: 'pass', name };
}
