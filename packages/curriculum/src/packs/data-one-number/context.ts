import { setting } from '../../form/contexts';

export const statsData = (task: string, dataset: string) => setting('statistics', task, dataset, 'self');
