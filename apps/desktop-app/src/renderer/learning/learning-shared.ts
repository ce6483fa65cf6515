import { isUnlockRule, type UnlockFacts, type UnlockRule } from '@zolt/agent-protocol/course/capabilities';
import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';
import { evaluateUnlock } from '@zolt/agent-protocol/course/unlock-evaluation';
import { escapeHtml } from '@zolt/agent-protocol/escape-html';
import type { Locale } from '../page-i18n';

type Labels = Readonly<Record<string, LocalizedLabel>>;

export interface PackGate {
  /**
   * "challenge" means that the unlock rule is not met, but the student may start anyway. Only a pack without missions
   * is "locked".
   */
  gate: 'locked' | 'available' | 'challenge';
  /** Ids of the capabilities that the unlock rule still requires. */
  shortfall: string[];
}

export const SPINE_LABELS: Labels = {
  foundation: { ko: '기초', en: 'Foundation' },
  model: { ko: 'AI 원리', en: 'AI Principles' },
  evidence: { ko: '데이터', en: 'Data Science' },
  workflow: { ko: 'AI 활용', en: 'AI at Work' },
  evaluation: { ko: '검증', en: 'Evaluation' },
};

export const CAPABILITY_LABELS: Labels = {
  'foundation.execution': { ko: '실행 기초', en: 'Execution basics' },
  'model.foundation': { ko: 'AI 기초 개념', en: 'AI foundations' },
  'model.representation': { ko: '표현', en: 'Representation' },
  'model.architecture': { ko: '아키텍처', en: 'Architecture' },
  'model.training': { ko: '학습과 적응', en: 'Training & adaptation' },
  'model.inference': { ko: '추론', en: 'Inference & reasoning' },
  'evidence.literacy': { ko: '데이터 리터러시', en: 'Data literacy' },
  'evidence.eda': { ko: 'EDA', en: 'EDA' },
  'evidence.statistics': { ko: '통계적 사고', en: 'Statistical thinking' },
  'evidence.modeling': { ko: '모델링', en: 'Modeling' },
  'evidence.experimentation': { ko: '실험', en: 'Experimentation' },
  'evidence.causality': { ko: '인과', en: 'Causality' },
  'evidence.decision': { ko: '의사결정', en: 'Decision' },
  'workflow.prompt': { ko: '프롬프트', en: 'Prompt' },
  'workflow.context': { ko: '컨텍스트', en: 'Context' },
  'workflow.tool': { ko: '도구 활용', en: 'Tool use' },
  'workflow.harness': { ko: '하네스', en: 'Harness' },
  'workflow.loop': { ko: '루프', en: 'Loop' },
  'workflow.graph': { ko: '워크플로', en: 'Workflow / graph' },
  'workflow.agent': { ko: '에이전트', en: 'Agent' },
  'workflow.orchestration': { ko: '오케스트레이션', en: 'Orchestration' },
  evaluation: { ko: '검증', en: 'Evaluation' },
};

/** Labels that tell how much evidence supports a level. */
export const RELIABILITY_LABELS: Labels = {
  low: { ko: '관측 부족', en: 'few observations' },
  medium: { ko: '쌓이는 중', en: 'building up' },
  high: { ko: '충분한 근거', en: 'well-grounded' },
};

/** Returns the label, or the key itself if the table has no label for it. */
export function label(table: Labels, key: string, locale: Locale): string {
  return Object.hasOwn(table, key) ? (table[key]?.[locale] ?? key) : key;
}

export function projectGate(pack: ProjectPack, facts?: UnlockFacts): PackGate {
  if (pack.missions.length === 0) return { gate: 'locked', shortfall: [] };
  const rule = unlockRuleOf(pack);
  if (!rule || !facts) return { gate: 'available', shortfall: [] };
  const { gate, shortfallCapabilities } = evaluateUnlock(rule, facts);
  return { gate, shortfall: shortfallCapabilities };
}

/** Returns undefined if the rule is missing or malformed. The pack is then open to every student. */
export function unlockRuleOf({ unlock }: ProjectPack): UnlockRule | undefined {
  return isUnlockRule(unlock) ? unlock : undefined;
}

export function unlockRequirementRows(
  display: UnlockRule['display'],
  facts: UnlockFacts | undefined,
  locale: Locale,
): string {
  const rows = display.map(({ capabilityId, min }) => {
    const level = levelOf(capabilityId, facts);
    const isMet = level >= min;
    const now = isMet ? '' : ` (${{ ko: '현재', en: 'now' }[locale]} Lv.${level})`;
    const name = escapeHtml(label(CAPABILITY_LABELS, capabilityId, locale));
    return requirementRow(isMet, `${name} Lv.${min}${now}`);
  });
  return rows.length > 0 ? `<ul class="requirements plain-list">${rows.join('')}</ul>` : '';
}

export function requirementRow(isMet: boolean, markup: string): string {
  const state = isMet ? 'met' : 'short';
  return `<li data-state="${state}"><span class="requirement-mark">${isMet ? '✓' : '·'}</span> ${markup}</li>`;
}

/** Returns the student's level as a whole number, or 0 if the level is unknown. */
export function levelOf(capabilityId: string, facts?: UnlockFacts): number {
  const level = facts?.levels[capabilityId];
  return Number.isFinite(level) ? Math.max(0, Math.trunc(level as number)) : 0;
}
