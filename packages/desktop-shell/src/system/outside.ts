import { type SpawnOptions, spawn } from 'node:child_process';
import { dirname } from 'node:path';
import type { ShellOutside } from '../shell';

/** A helper program of the system; it gets what it opens as one argument, and no shell reads it. */
export interface Opener {
  program: string;
  args: string[];
  options?: SpawnOptions;
  /** Its exit code says nothing. */
  alwaysFails?: true;
}

const ADDRESS_SCHEMES = ['http:', 'https:', 'mailto:'];
/** Some helpers become the program that they open, and run as long as it does. */
const ACCEPTED_AFTER_MS = 3_000;

export function createOutside(platform: NodeJS.Platform = process.platform): ShellOutside {
  return {
    async openUrl(url) {
      const address = URL.canParse(url) && new URL(url);
      if (!address || !ADDRESS_SCHEMES.includes(address.protocol)) {
        throw new Error('Only web and mail addresses are opened.');
      }
      await run(addressOpener(address.href, platform));
    },
    openFolder: (path) => run(folderOpener(path, platform)),
    showInFolder(file) {
      run(fileRevealer(file, platform)).catch((error) => console.warn(error.message));
    },
  };
}

export function addressOpener(url: string, platform: NodeJS.Platform): Opener {
  if (platform === 'win32') return { program: 'rundll32', args: ['url.dll,FileProtocolHandler', url] };
  return { program: platform === 'darwin' ? 'open' : 'xdg-open', args: [url] };
}

export function folderOpener(path: string, platform: NodeJS.Platform): Opener {
  if (platform === 'win32') return { program: 'explorer', args: [path], alwaysFails: true };
  if (platform === 'darwin') return { program: 'open', args: ['-a', 'Finder', path] };
  return { program: 'xdg-open', args: [path] };
}

export function fileRevealer(file: string, platform: NodeJS.Platform): Opener {
  if (platform === 'win32') {
    // Explorer wants the quotes inside the argument; no file name there can hold one.
    const options = { windowsVerbatimArguments: true };
    return { program: 'explorer', args: [`/select,"${file}"`], options, alwaysFails: true };
  }
  if (platform === 'darwin') return { program: 'open', args: ['-R', file] };
  return folderOpener(dirname(file), platform);
}

function run({ program, args, options, alwaysFails }: Opener): Promise<void> {
  return new Promise((resolve, reject) => {
    const helper = spawn(program, args, { ...options, stdio: 'ignore', detached: true });
    const timer = setTimeout(resolve, ACCEPTED_AFTER_MS);
    helper.on('error', reject);
    helper.on('exit', (code) => {
      clearTimeout(timer);
      if (code === 0 || alwaysFails) resolve();
      else reject(new Error(`${program} could not open it (code ${code}).`));
    });
    helper.unref();
  });
}
