import { execFileSync } from 'node:child_process';
import { EventEmitter } from 'node:events';
import type { SystemTheme } from './browser/window-guard';
import type { ShellTheme } from './shell';
import { subscribe } from './subscribe';

export interface FollowingTheme extends ShellTheme {
  /** Updates the system's theme, such as when the window's page reports a change. */
  follow(system: SystemTheme): void;
}

const SETTING_TIMEOUT_MS = 500;

/** Until the first call of `follow`, the theme depends on `isSystemDark`, which is called at most once. */
export function createTheme(isSystemDark: () => boolean): FollowingTheme {
  const events = new EventEmitter();
  let source: ShellTheme['source'] = 'system';
  let known: SystemTheme | undefined;
  const system = () => {
    known ??= {
      isDark: isSystemDark(),
      forcedColors: false,
      window: '#ffffffff',
      windowText: '#000000ff',
    };
    return known;
  };

  return {
    get source() {
      return source;
    },
    set source(chosen) {
      if (chosen === source) return;
      source = chosen;
      events.emit('change');
    },
    get isDark() {
      return source === 'system' ? system().isDark : source === 'dark';
    },
    get forcedColors() {
      return system().forcedColors;
    },
    systemColor: (name) => (name === 'window' ? system().window : system().windowText),
    onChange: (listener) => subscribe(events, 'change', listener),
    follow(reported) {
      const isSame = JSON.stringify(reported) === JSON.stringify(system());
      known = reported;
      if (!isSame) events.emit('change');
    },
  };
}

/** Returns whether the system uses dark mode; false if it has no such setting. */
export function readSystemIsDark(platform: NodeJS.Platform = process.platform): boolean {
  const [program, args, dark] = darkSetting(platform);
  try {
    const setting = execFileSync(program, args, {
      encoding: 'utf8',
      stdio: 'pipe',
      timeout: SETTING_TIMEOUT_MS,
    });
    return dark.test(setting);
  } catch {
    return false; // the program or the setting is missing; on macOS, the setting exists only in dark mode
  }
}

function darkSetting(platform: NodeJS.Platform): [program: string, args: string[], dark: RegExp] {
  switch (platform) {
    case 'darwin':
      return ['defaults', ['read', '-g', 'AppleInterfaceStyle'], /dark/i];
    case 'win32': {
      const key = 'HKCU\\Software\\Microsoft\\Windows\\CurrentVersion\\Themes\\Personalize';
      return ['reg', ['query', key, '/v', 'AppsUseLightTheme'], /0x0\b/];
    }
    default:
      return ['gsettings', ['get', 'org.gnome.desktop.interface', 'color-scheme'], /dark/];
  }
}
