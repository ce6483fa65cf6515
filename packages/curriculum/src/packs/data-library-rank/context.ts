import { missionContext } from '../../form/contexts';

export const libraryData = (task: string, dataset = 'seoul-library-usage-2018-2023') =>
  missionContext('public-library', task, dataset, 'self');
