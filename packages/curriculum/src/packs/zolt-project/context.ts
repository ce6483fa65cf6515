import type { MissionContext } from '@zolt/agent-protocol/course/mission-spec';
import { setting } from '../../form/contexts';

/** The student chooses the field of the studio's project. */
export function zoltProject(task: string, dataset = 'none', stakeholder = 'first-user'): MissionContext {
  return {
    ...setting('student-chosen', task, dataset, stakeholder),
    domain: { value: 'student-chosen', source: 'user_declared' },
  };
}
