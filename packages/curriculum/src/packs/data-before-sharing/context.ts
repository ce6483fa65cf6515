import { missionContext } from '../../form/contexts';

export const ethicsData = (task: string, dataset: string) =>
  missionContext('data-ethics', task, dataset, 'self');
