import { missionContext } from '../../form/contexts';

export const minecraftContext = (task: string) => missionContext('block-sandbox', task, 'none', 'self');
