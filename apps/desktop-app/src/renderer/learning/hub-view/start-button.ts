import type { UnlockFacts } from '@zolt/agent-protocol/course/capabilities';
import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import type { Locale } from '../../page-i18n';
import { projectGate } from '../learning-shared';
import { HUB_COPY } from './copy';
import { packAttrs, primary } from './pieces';

export function startButton(
  pack: ProjectPack,
  mission: MissionSpec,
  facts: UnlockFacts | undefined,
  locale: Locale,
  begun: boolean,
): string {
  const { gate } = projectGate(pack, facts);
  if (gate === 'locked') return '';
  const begin = begun ? HUB_COPY.keepBuilding : HUB_COPY.start;
  const text = gate === 'challenge' ? HUB_COPY.challenge : begin;
  return primary('start-project-mission', text[locale], packAttrs(pack, mission));
}
