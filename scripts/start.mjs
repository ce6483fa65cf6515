import { existsSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import { buildWhenStale } from './lib/app-build.mjs';
import { ensureNpmPackages } from './lib/npm-packages.mjs';
import { BROWSER, ensureSystemPackages } from './lib/system-packages.mjs';
import { ROOT, run, say } from './lib/terminal.mjs';

/** Fixed, so that the URLs of published sites still work after a restart. */
const SERVICES_PORT = 4327;
/** Data of the stand-in services. It lies in the home folder, so that a newer checkout elsewhere finds it, too. */
const PRACTICE_FOLDER = join(homedir(), '.zolt-practice');
/** Former location of the data, which is still used if it exists. */
const FORMER_FOLDER = join(ROOT, '.cache/services');

await ensureNpmPackages();
const missing = await ensureSystemPackages();
if (missing.includes(BROWSER)) process.exit(1);
await buildWhenStale();

// Lets Linux free the large buffers that the app needs while it starts. Must be set before the process starts.
const env = { MALLOC_MMAP_THRESHOLD_: '131072', ...process.env };
let services;
if (!env.ZOLT_CLOUD_URL) {
  say('ZOLT_CLOUD_URL is not set: signing in to stand-in services on this computer, with a practice agent');
  const { startLocalServices } = await import('../dist/services/local-services.js');
  services = await startLocalServices({
    port: SERVICES_PORT,
    isAtReadingSpeed: true,
    folder: existsSync(FORMER_FOLDER) ? FORMER_FOLDER : PRACTICE_FOLDER,
    firstProject: 'My first project',
    skillsDir: join(ROOT, 'dist/app/skills'),
    takesAnyToken: true,
  });
  Object.assign(env, {
    ZOLT_CLOUD_URL: services.cloudUrl,
    ZOLT_WEB_URL: services.webUrl,
    ZOLT_SIGN_IN_URL: services.signInUrl,
    ZOLT_APPS_HOST: services.appsHost,
    ZOLT_TOKEN: services.token,
  });
  say(`The agent can be used from a browser, too: ${services.officeUrl}`);
}

if (process.platform === 'linux' && !env.DISPLAY && !env.WAYLAND_DISPLAY) {
  say('There is no display: the window opens unseen. Press Ctrl+C to quit');
}
process.exitCode = await run(process.execPath, ['dist/app/main.js', ...process.argv.slice(2)], { env });
await services?.close();
