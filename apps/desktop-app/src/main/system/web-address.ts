import { parseWebUrl } from '@zolt/agent-runtime/web-url';
import type { DesktopShell } from '@zolt/desktop-shell/shell';

/** Opens a web address in the person's browser. Anything else is ignored: it could start a program. */
export async function openWebAddress({ outside }: DesktopShell, address: unknown): Promise<void> {
  if (typeof address !== 'string' || !parseWebUrl(address)) return;
  try {
    await outside.openUrl(address);
  } catch (error) {
    console.warn('[ZOLT] address not opened:', error);
  }
}
