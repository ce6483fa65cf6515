import { listBackgroundShells } from '../tools/shell/background-shells';
import { isCommandListening } from '../tools/shell/listening-commands';
import { parseWebUrl } from '../web-url';
import { isStaticPreview } from './static-preview';

/**
 * Whether this project serves a localhost URL, rather than another program or a server that the agent started in
 * another project.
 */
export async function isServedByProject(url: string, root: string): Promise<boolean> {
  const { port, protocol } = new URL(url);
  const owners = listBackgroundShells()
    .filter(({ status, previewUrl = '' }) => status === 'running' && parseWebUrl(previewUrl)?.port === port)
    .map(({ workspaceRoot }) => workspaceRoot);
  if (owners.length > 0 && !owners.includes(root)) return false;
  return isStaticPreview(url) || isCommandListening(Number(port) || (protocol === 'https:' ? 443 : 80));
}
