import { parseWebUrl } from '@zolt/agent-runtime/web-url';
import type { DesktopShell } from '@zolt/desktop-shell/shell';

/** Opens a web URL in the student's browser. Ignores other URLs, which could start a program. */
export async function openWebAddress({ outside }: DesktopShell, address: unknown): Promise<void> {
  if (typeof address !== 'string' || !parseWebUrl(address)) return;
  try {
    await outside.openUrl(address);
  } catch (error) {
    console.warn('[ZOLT] address not opened:', error);
  }
}
