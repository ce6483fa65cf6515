import { isCommandListening } from '../tools/shell/listening-commands';
import { isStaticPreview } from './static-preview';

/** Whether what answers at an address of this computer belongs to the project, and not to another program. */
export async function isServedByProject(url: string): Promise<boolean> {
  const { port, protocol } = new URL(url);
  return isStaticPreview(url) || isCommandListening(Number(port) || (protocol === 'https:' ? 443 : 80));
}
