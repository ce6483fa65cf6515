import type { ContextAxis, MissionContext } from '@zolt/agent-protocol/course/mission-spec';

export function observed(value: string): ContextAxis {
  return { value, source: 'system_observed' };
}

export function missionContext(
  domain: string,
  task: string,
  dataset: string,
  stakeholder: string,
): MissionContext {
  return {
    domain: observed(domain),
    task: observed(task),
    dataset: observed(dataset),
    environment: observed('web-preview'),
    stakeholder: observed(stakeholder),
  };
}
