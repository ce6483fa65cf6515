import { type SpawnOptions, spawn } from 'node:child_process';
import { dirname } from 'node:path';
import type { ShellOutside } from '../shell';

/** A system program that opens a URL, file or folder. It runs without a shell, which could run commands in a URL. */
export interface Opener {
  program: string;
  args: string[];
  options?: SpawnOptions;
  /** Set for Explorer, which returns an error code even if it succeeds. */
  ignoreExitCode?: true;
}

const URL_SCHEMES = ['http:', 'https:', 'mailto:'];
/** After this time, a program counts as successful: some keep running until the user closes what they opened. */
const SUCCESS_AFTER_MS = 3_000;

export function createOutside(platform: NodeJS.Platform = process.platform): ShellOutside {
  return {
    async openUrl(url) {
      const parsed = URL.canParse(url) && new URL(url);
      if (!parsed || !URL_SCHEMES.includes(parsed.protocol)) {
        throw new Error('Only web and mail addresses are opened.');
      }
      await run(urlOpener(parsed.href, platform));
    },
    openFolder: (path) => run(folderOpener(path, platform)),
    showInFolder(file) {
      run(fileRevealer(file, platform)).catch((error) => console.warn(error.message));
    },
  };
}

export function urlOpener(url: string, platform: NodeJS.Platform): Opener {
  if (platform === 'win32') return { program: 'rundll32', args: ['url.dll,FileProtocolHandler', url] };
  return { program: platform === 'darwin' ? 'open' : 'xdg-open', args: [url] };
}

export function folderOpener(path: string, platform: NodeJS.Platform): Opener {
  if (platform === 'win32') return { program: 'explorer', args: [path], ignoreExitCode: true };
  if (platform === 'darwin') return { program: 'open', args: ['-a', 'Finder', path] };
  return { program: 'xdg-open', args: [path] };
}

export function fileRevealer(file: string, platform: NodeJS.Platform): Opener {
  if (platform === 'win32') {
    // Explorer needs quotes inside the argument. File names on Windows cannot contain quotes themselves.
    const options = { windowsVerbatimArguments: true };
    return { program: 'explorer', args: [`/select,"${file}"`], options, ignoreExitCode: true };
  }
  if (platform === 'darwin') return { program: 'open', args: ['-R', file] };
  return folderOpener(dirname(file), platform);
}

function run({ program, args, options, ignoreExitCode }: Opener): Promise<void> {
  return new Promise((resolve, reject) => {
    const helper = spawn(program, args, { ...options, stdio: 'ignore', detached: true });
    const timer = setTimeout(resolve, SUCCESS_AFTER_MS);
    helper.on('error', reject);
    helper.on('exit', (code) => {
      clearTimeout(timer);
      if (code === 0 || ignoreExitCode) resolve();
      else reject(new Error(`${program} could not open it (code ${code}).`));
    });
    helper.unref();
  });
}
