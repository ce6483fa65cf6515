import { setting } from '../../form/contexts';

export const libraryData = (task: string, dataset = 'seoul-library-usage-2018-2023') =>
  setting('public-library', task, dataset, 'self');
