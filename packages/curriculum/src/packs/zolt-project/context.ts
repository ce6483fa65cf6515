import type { MissionContext } from '@zolt/agent-protocol/course/mission-spec';
import { missionContext } from '../../form/contexts';

/** Returns the context of a studio mission. The student chooses the domain, so its source is the user. */
export function zoltProject(task: string, dataset = 'none', stakeholder = 'first-user'): MissionContext {
  return {
    ...missionContext('student-chosen', task, dataset, stakeholder),
    domain: { value: 'student-chosen', source: 'user_declared' },
  };
}
