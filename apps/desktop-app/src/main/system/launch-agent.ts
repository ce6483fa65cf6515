import { existsSync, mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { escapeHtml } from '@zolt/agent-protocol/escape-html';

/** Names the launch agent, a file with which macOS starts the app when the student logs in. */
export const LAUNCH_AGENT_LABEL = 'invalid.zolt.desktop.office';

export function installLaunchAgent(command: readonly string[]): void {
  mkdirSync(dirname(agentFile()), { recursive: true });
  writeFileSync(agentFile(), buildLaunchAgentPlist(command));
}

export function removeLaunchAgent(): void {
  rmSync(agentFile(), { force: true });
}

export function isLaunchAgentInstalled(): boolean {
  return existsSync(agentFile());
}

/** Whether the launch agent starts this copy of the app; false if its file cannot be read. */
export function launchAgentPointsAt(executable: string): boolean {
  try {
    return readFileSync(agentFile(), 'utf8').includes(escapeHtml(executable));
  } catch {
    return false;
  }
}

export function buildLaunchAgentPlist(command: readonly string[]): string {
  return `<?xml version="1.0" encoding="UTF-8"?>
<!DOCTYPE plist PUBLIC "-//Apple//DTD PLIST 1.0//EN" "http://www.apple.com/DTDs/PropertyList-1.0.dtd">
<plist version="1.0">
  <dict>
    <key>Label</key>
    <string>${LAUNCH_AGENT_LABEL}</string>
    <key>ProgramArguments</key>
    <array>
${command.map((part) => `      <string>${escapeHtml(part)}</string>`).join('\n')}
    </array>
    <key>RunAtLoad</key>
    <true/>
    <key>KeepAlive</key>
    <false/>
  </dict>
</plist>
`;
}

function agentFile(): string {
  return join(homedir(), 'Library/LaunchAgents', `${LAUNCH_AGENT_LABEL}.plist`);
}
