import { setting } from '../../form/contexts';

export const sandbox = (task: string) => setting('block-sandbox', task, 'none', 'self');
