import { missionContext } from '../../form/contexts';

export const statsData = (task: string, dataset: string) =>
  missionContext('statistics', task, dataset, 'self');
