import { missionContext } from '../../form/contexts';

export const definingData = (task: string, dataset: string) =>
  missionContext('data-definition', task, dataset, 'self');
