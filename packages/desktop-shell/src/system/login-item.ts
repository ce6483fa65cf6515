import { execFileSync } from 'node:child_process';
import { mkdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { ShellLoginItem } from '../shell';

export interface LoginItemOptions {
  appName: string;
  /** The program that starts the app, followed by the arguments that come before the app's own. */
  command: readonly string[];
  platform?: NodeJS.Platform;
}

const RUN_KEY = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Run';

export function createLoginItem({
  appName,
  command,
  platform = process.platform,
}: LoginItemOptions): ShellLoginItem {
  const store = itemStore(appName, platform);
  return {
    isOn() {
      try {
        return store.isOn();
      } catch {
        return false; // fails if there is no entry
      }
    },
    set(isOn, args) {
      try {
        if (isOn) store.add([...command, ...args]);
        else store.remove();
      } catch (error) {
        console.warn(`The start at login was not ${isOn ? 'set' : 'removed'}:`, error);
      }
    },
  };
}

interface ItemStore {
  isOn(): boolean;
  add(command: string[]): void;
  remove(): void;
}

function itemStore(appName: string, platform: NodeJS.Platform): ItemStore {
  switch (platform) {
    case 'win32':
      return registryItem(appName);
    case 'darwin': // on macOS, only a packaged app can start at login
      return { isOn: () => false, add() {}, remove() {} };
    default:
      return autostartFile(appName);
  }
}

function autostartFile(appName: string): ItemStore {
  const folder = join(process.env.XDG_CONFIG_HOME || join(homedir(), '.config'), 'autostart');
  const file = join(folder, `${appName.toLowerCase()}.desktop`);
  return {
    // The system's settings disable an entry by adding one of these lines.
    isOn: () => !/^(Hidden=true|X-GNOME-Autostart-enabled=false)$/m.test(readFileSync(file, 'utf8')),
    add(command) {
      const line = command.map(quoteForDesktopEntry).join(' ');
      mkdirSync(folder, { recursive: true });
      writeFileSync(file, `[Desktop Entry]\nType=Application\nName=${appName}\nExec=${line}\n`);
    },
    remove: () => rmSync(file, { force: true }),
  };
}

/** Escapes twice, because the desktop unescapes the whole `Exec` line first and each quoted argument after that. */
function quoteForDesktopEntry(argument: string): string {
  const quoted = argument.replace(/["`$\\]/g, '\\$&').replaceAll('%', '%%');
  return `"${quoted.replaceAll('\\', '\\\\')}"`;
}

function registryItem(appName: string): ItemStore {
  const reg = (...args: string[]) => execFileSync('reg', args, { stdio: 'pipe' });
  return {
    isOn() {
      reg('query', RUN_KEY, '/v', appName);
      return true;
    },
    add(command) {
      const line = command.map((argument) => `"${argument}"`).join(' '); // Windows paths cannot contain quotes
      reg('add', RUN_KEY, '/v', appName, '/t', 'REG_SZ', '/d', line, '/f');
    },
    remove: () => void reg('delete', RUN_KEY, '/v', appName, '/f'),
  };
}
