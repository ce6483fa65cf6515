import type { ContextAxis, MissionContext } from '@zolt/agent-protocol/course/mission-spec';

export function observed(value: string): ContextAxis {
  return { value, source: 'system_observed' };
}

/** Builders of what each pack's missions are about; a mission adds its task, and the data that it uses. */
export const context = (task: string) => setting('game-dev', task, 'none', 'friends');
export const dodgerContext = (task: string) => setting('space-survival', task, 'none', 'friends');
export const sandbox = (task: string) => setting('block-sandbox', task, 'none', 'self');

/** The student chooses the field of the studio's project. */
export function zoltProject(task: string, dataset = 'none', stakeholder = 'first-user'): MissionContext {
  return {
    ...setting('student-chosen', task, dataset, stakeholder),
    domain: { value: 'student-chosen', source: 'user_declared' },
  };
}

export const libraryData = (task: string, dataset = 'seoul-library-usage-2018-2023') =>
  setting('public-library', task, dataset, 'self');
export const ethicsData = (task: string, dataset: string) => setting('data-ethics', task, dataset, 'self');
export const definingData = (task: string, dataset: string) =>
  setting('data-definition', task, dataset, 'self');
export const statsData = (task: string, dataset: string) => setting('statistics', task, dataset, 'self');
/** For practice that belongs to no pack. */
export const personal = (task: string, dataset: string) => setting('personal', task, dataset, 'self');

function setting(domain: string, task: string, dataset: string, stakeholder: string): MissionContext {
  return {
    domain: observed(domain),
    task: observed(task),
    dataset: observed(dataset),
    environment: observed('web-preview'),
    stakeholder: observed(stakeholder),
  };
}
