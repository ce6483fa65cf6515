import { setting } from '../../form/contexts';

export const ethicsData = (task: string, dataset: string) => setting('data-ethics', task, dataset, 'self');
