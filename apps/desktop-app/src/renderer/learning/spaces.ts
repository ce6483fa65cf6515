import type { EvidenceType, UnlockClause, UnlockFacts } from '@zolt/agent-protocol/course/capabilities';
import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';
import { haveFor, needFor } from '@zolt/agent-protocol/course/unlock-evaluation';
import type { Locale } from '../page-i18n';

/** One of the four areas of the course. */
export interface SpaceDef {
  id: 'academy' | 'lab' | 'studio' | 'frontier';
  /** The same in every language. */
  name: string;
  verb: LocalizedLabel;
  blurb: LocalizedLabel;
  /** Whether the space has any packs yet. */
  hasContent: boolean;
  /** The student must meet all of these before the space opens. */
  clauses: UnlockClause[];
}

export interface SpaceStatus {
  def: SpaceDef;
  /** A space with an unmet clause is locked. Only packs can be started early, as a challenge. */
  gate: 'available' | 'locked';
  /** Whether the space is unlocked, but has no content yet. */
  ready: boolean;
  requirements: SpaceRequirement[];
}

export interface SpaceRequirement {
  label: string;
  have: number;
  need: number;
  met: boolean;
}

export const SPACES: readonly SpaceDef[] = [
  {
    id: 'academy',
    name: 'Academy',
    verb: { ko: '배운다', en: 'Learn' },
    blurb: {
      ko: '새로운 능력을 처음 배우는 곳. 문제도 환경도 우리가 준비하고, 막히면 도움이 단계별로 내려옵니다.',
      en: 'Where a new capability is learned first. The problem and the environment are prepared for you, and help arrives in steps when you are stuck.',
    },
    hasContent: true,
    clauses: [],
  },
  {
    id: 'lab',
    name: 'Lab',
    verb: { ko: '단련한다', en: 'Practice' },
    blurb: {
      ko: '배운 능력을 다른 문제에서 다시 해내는 곳. 외운 것인지 할 줄 아는 것인지가 여기서 갈립니다.',
      en: 'Where a learned capability is done again on a different problem. Memorised and capable part ways here.',
    },
    hasContent: false,
    clauses: [{ kind: 'evidence', capabilityId: 'foundation.execution', type: 'independent', min: 1 }],
  },
  {
    id: 'studio',
    name: 'Studio',
    verb: { ko: '만든다', en: 'Build' },
    blurb: {
      ko: '자기 문제를 가져와 Agent와 실제로 해결하는 곳. 공부하러 왔다가 일을 하게 되는 것이 아니라, 일을 했더니 학습으로 인정되는 곳입니다.',
      en: 'Where you bring your own problem and solve it with the Agent. Not study that turns into work — work that counts as learning.',
    },
    hasContent: true,
    clauses: [],
  },
  {
    id: 'frontier',
    name: 'Frontier',
    verb: { ko: '탐험한다', en: 'Explore' },
    blurb: {
      ko: '아직 정규 과정에 없는 새 방식을 직접 써보는 곳. 읽는 게 아니라 실패해보고 고쳐보는 곳입니다.',
      en: 'Where new practice is tried before it has a course. Not reading about it — failing at it and fixing it.',
    },
    hasContent: false,
    clauses: ['workflow.context', 'workflow.tool', 'workflow.agent'].map((capabilityId) => ({
      kind: 'level',
      capabilityId,
      min: 2,
    })),
  },
];

export const EVIDENCE_WORDS: Readonly<Record<EvidenceType, LocalizedLabel>> = {
  exposure: { ko: '접해 본 미션', en: 'missions you have seen' },
  recognition: { ko: '알아본 미션', en: 'missions you recognised' },
  decision: { ko: '직접 결정한 미션', en: 'missions you decided on' },
  supported: { ko: '도움 받아 끝낸 미션', en: 'missions finished with help' },
  independent: { ko: '혼자 힘으로 끝낸 미션', en: 'missions finished on your own' },
  verification: { ko: '직접 검증한 미션', en: 'missions you checked yourself' },
  transfer: { ko: '다른 곳에 옮겨 쓴 미션', en: 'missions carried elsewhere' },
};

/**
 * Returns the state of each space. `facts` is undefined while the student's progress is unknown: every space that has
 * clauses is locked then.
 */
export function evaluateSpaces(
  facts: UnlockFacts | undefined,
  nameOf: (capabilityId: string) => string,
  locale: Locale = 'ko',
): SpaceStatus[] {
  return SPACES.map((def) => {
    const requirements = def.clauses.map((clause) => {
      const need = needFor(clause);
      const have = facts ? haveFor(clause, facts) : 0;
      // `truncated` means that the learning service could not count all records. All clauses count as met then, so that
      // the missing records do not lock the student out.
      const met = facts !== undefined && (facts.truncated === true || have >= need);
      return { label: requirementLabel(clause, nameOf, locale), have: met ? need : have, need, met };
    });
    const isOpen = requirements.every(({ met }) => met);
    return { def, gate: isOpen ? 'available' : 'locked', ready: isOpen && !def.hasContent, requirements };
  });
}

export function requirementLabel(
  clause: UnlockClause,
  nameOf: (capabilityId: string) => string,
  locale: Locale,
): string {
  const name = nameOf(clause.capabilityId);
  switch (clause.kind) {
    case 'level':
      return `${name} Lv.${clause.min}`;
    case 'evidence':
      return `${name} · ${(EVIDENCE_WORDS[clause.type] ?? { ko: '기록', en: 'records' })[locale]}`;
    default:
      return `${name} · ${{ ko: '다른 상황에서 해본 횟수', en: 'different situations tried' }[locale]}`;
  }
}

export function spaceTitle(spaceId = 'academy'): string {
  return SPACES.find(({ id }) => id === spaceId)?.name ?? 'Academy';
}
