import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';
import type { Check } from './form/mission';
import { missionsOf, projectPack } from './form/pack';
import { PRACTICE_MISSIONS } from './missions';
import { byMission, PACKS } from './packs';

export const PROJECT_PACKS: ProjectPack[] = PACKS.map(projectPack);

export const MISSION_ARCHIVES = byMission(({ archive }) => archive);
/** The path at which the preview serves each mission's lesson. */
export const MISSION_LESSONS = byMission(({ lesson }) => lesson && `__zolt/lessons/${lesson}/index.html`);
export const MISSION_ARTIFACTS = byMission(({ artifact }) => artifact);
export const MISSION_ANSWERS = byMission(({ answer }) => answer);
export const MISSION_STARTERS = byMission(({ starter }) => starter);
export const MISSION_PROMPTS = byMission(({ prompt }) => prompt);

/** Texts by check id. Checks with the same id have the same texts, even in different missions. */
export const VALIDATOR_LABELS = byCheck(({ name }) => name);
export const VALIDATOR_WHEN_FAILED = byCheck(({ whenFailed }) => whenFailed);

function byCheck(
  rowOf: (check: Check) => LocalizedLabel | undefined,
): Readonly<Record<string, LocalizedLabel>> {
  const missions = [...PACKS.flatMap(missionsOf), ...PRACTICE_MISSIONS];
  const checks = missions.flatMap((mission) => mission.checks);
  return Object.fromEntries(
    checks.flatMap((check) => {
      const row = rowOf(check);
      return row ? [[check.id, row]] : [];
    }),
  );
}
