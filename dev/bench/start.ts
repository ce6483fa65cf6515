/*
 * Each round starts the app on a store of 200 conversations and then the browser alone with the
 * same flags, and notes when each page has loaded. The first launch only creates the data folder,
 * which is filled after that app has quit. Load times come from the page and start times from this
 * side, both in epoch milliseconds, so they can be subtracted. The main process's memory is
 * checked as well.
 */
import { execFileSync, spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { initLocalConversations } from '@zolt/agent-runtime/conversations/local-conversations';
import { findBrowser } from '@zolt/desktop-shell/find-browser';
import type { Page } from 'playwright';
import { attachToWindow, findFreePort, launchApp } from '../../apps/desktop-app/e2e/launch';
import { checkAim } from './lib/aim';
import { median } from './lib/median';

// Compares how long the app and the browser alone take until their page has loaded.
const ROUNDS = 7;
/**
 * With 50 messages each, the app starts with 10,000 stored messages.
 */
const CONVERSATIONS = 200;
const MESSAGES = 50;

const appTimes: number[] = [];
const browserTimes: number[] = [];
const megabytes: number[] = [];
let app = await launchApp();
await app.quit();
storeConversations(join(app.home, 'app-data'));
for (let round = 0; round < ROUNDS; round++) {
  // Continues from the app before it, and so keeps the stored conversations through all rounds.
  app = await launchApp({ after: app });
  appTimes.push((await loadedAt(app.page)) - app.startedAt);
  // `ps` gives the resident memory in kilobytes: 94,208 is 92 MB, the most that the aim allows.
  megabytes.push(
    Number(execFileSync('ps', ['-o', 'rss=', '-p', String(app.pid)], { encoding: 'utf8' })) / 1024,
  );
  // Has to be read while the app still runs, because the browser itself is asked for it.
  const commandLine = await readCommandLine(app.page);
  await app.quit();
  browserTimes.push(await timeBareBrowser(commandLine));
}

const [appTime, browserTime] = [median(appTimes), median(browserTimes)];
console.log(`app                       ${appTime.toFixed(0)} ms to the loaded page
browser alone             ${browserTime.toFixed(0)} ms`);
checkAim('app to browser', appTime / browserTime, 2.3);
checkAim('main process', median(megabytes), 92, ' MB');
process.exit();

function storeConversations(userDataDir: string): void {
  const store = initLocalConversations(userDataDir);
  const at = new Date().toISOString();
  for (let index = 0; index < CONVERSATIONS; index++) {
    // Each text repeats its number 200 times: message 7 has 400 characters, message 49 has 600.
    const messages = Array.from({ length: MESSAGES }, (_, message) => ({
      role: message % 2 ? ('assistant' as const) : ('user' as const),
      content: [{ type: 'text' as const, text: `${message} `.repeat(200) }],
    }));
    const conversation = { id: `conv_${index}`, title: `${index}`, createdAt: at, updatedAt: at, messages };
    store.saveConversation('acct:local-student', '', conversation);
  }
  store.saveUnsaved();
}

/** Returns the time at which the page's load event ended, in epoch milliseconds. */
function loadedAt(page: Page): Promise<number> {
  // `timeOrigin` is in epoch milliseconds and `loadEventEnd` counts from there. The latter is 0
  // until the load event has ended, so the page must have loaded before this call.
  return page.evaluate('performance.timeOrigin + performance.getEntriesByType("navigation")[0].loadEventEnd');
}

async function readCommandLine(page: Page): Promise<string> {
  const session = await page.context().browser()?.newBrowserCDPSession();
  return (await session?.send('SystemInfo.getInfo'))?.commandLine ?? '';
}

/** Returns how long the browser takes to load an empty page, with the app's flags and a new profile. */
async function timeBareBrowser(commandLine: string): Promise<number> {
  const folder = mkdtempSync(join(tmpdir(), 'bare-browser-'));
  const emptyPage = join(folder, 'index.html');
  writeFileSync(emptyPage, '<!doctype html>');
  const port = await findFreePort();
  // Drops the program itself and keeps its flags. Splitting at spaces works only if neither the
  // path nor a flag contains one.
  const [, ...flags] = commandLine.split(' ');
  // The folder, the page and the port are ready by now, so their preparation does not count.
  const startedAt = Date.now();
  // The flags for profile, page and debugging are taken out and given anew, because they belong to
  // the app's own run. The others stay, so that both browsers start under the same conditions.
  const browser = spawn(
    findBrowser() ?? '', // the same program that the app starts
    [
      ...flags.filter((flag) => !/^--(user-data-dir|app|remote-debugging-(pipe|port))\b/.test(flag)),
      `--user-data-dir=${folder}`,
      `--remote-debugging-port=${port}`,
      `--app=${pathToFileURL(emptyPage)}`,
    ],
    { stdio: 'ignore' },
  );
  // The function tells whether the browser is still running: `exitCode` is `null` until it exits.
  const { page } = await attachToWindow(port, () => browser.exitCode === null);
  const time = (await loadedAt(page)) - startedAt;
  // Starts listening before the browser is told to close, since an exit before that would be
  // missed and the wait below would never end.
  const exited = once(browser, 'exit');
  // Closing the page is not enough: without a window, the browser keeps running.
  const session = await page.context().browser()?.newBrowserCDPSession();
  await session?.send('Browser.close');
  // The browser uses the profile folder until it exits, so the folder is removed only afterwards.
  await exited;
  rmSync(folder, { recursive: true, force: true, maxRetries: 10 });
  return time;
}
