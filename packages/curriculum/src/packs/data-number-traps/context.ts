import { setting } from '../../form/contexts';

export const definingData = (task: string, dataset: string) =>
  setting('data-definition', task, dataset, 'self');
