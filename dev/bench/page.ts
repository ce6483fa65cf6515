/*
 * Streams a scripted answer to a newly launched app in each of five rounds, then prints the median
 * duration, the longest pause between frames and the processor time per delta. `measure` reads the
 * processor times before and after the answer and divides the difference by the number of deltas.
 * The time of this process itself counts as `service`. The long conversation is measured last, in
 * launches of its own.
 */
import { readFileSync } from 'node:fs';
import { text } from '@zolt/local-services/model-reply';
import type { CDPSession } from 'playwright';
import { launchApp, type RunningApp } from '../../apps/desktop-app/e2e/launch';
import { checkAim } from './lib/aim';
import { longestPause, watchFrames } from './lib/frames';
import { measureLongConversation } from './lib/long-conversation';
import { median } from './lib/median';

// Measures an answer that streams as fast as the page can take it, and a conversation with many messages.
const DELTAS = 20_000;
/**
 * The pattern that cuts the answer into `deltas` repeats this 4, so both must change together.
 * Otherwise the number of deltas sent would differ from `DELTAS`, by which the times are divided.
 */
const DELTA_LENGTH = 4;
const ROUNDS = 5;

/** Processor time by process. */
type Times = Record<'service' | 'main process' | 'browser' | 'page', number>;

interface Round {
  /** From the key press to the end of the turn. */
  durationMs: number;
  longestPauseMs: number;
  microsecondsPerDelta: Times;
}

/**
 * The answer has exactly 80,000 characters, which gives 20,000 pieces without a rest. The `s` flag
 * lets a piece contain line breaks; without it, text would be lost around them.
 */
const deltas = Array.from(createAnswer().match(/.{4}/gs) ?? [], text);
const rounds: Round[] = [];
for (let round = 0; round < ROUNDS; round++) {
  const app = await launchApp();
  rounds.push(await measure(app));
  await app.stop();
}

const pauses = rounds.map(({ longestPauseMs }) => longestPauseMs);
console.log(`${DELTAS.toLocaleString('en')} text deltas of ${DELTA_LENGTH} characters, median of ${ROUNDS} answers
  whole answer            ${median(rounds.map(({ durationMs }) => durationMs)).toFixed(0)} ms`);
// Takes the worst round instead of the median, because a single long freeze is already a miss.
checkAim('  longest without a frame', Math.max(...pauses), 100, ' ms');
console.log('Processor time for each delta');
for (const name of ['service', 'main process', 'browser', 'page'] as const) {
  const time = median(rounds.map(({ microsecondsPerDelta }) => microsecondsPerDelta[name]));
  console.log(`  ${name.padEnd(24)}${time.toFixed(0)} µs`);
}

const long = await measureLongConversation();
console.log(`A conversation of ${long.messages.toLocaleString('en')} messages`);
checkAim('  newest screen', long.newestScreenMs, 300, ' ms');
checkAim('  longest while scrolling', long.longestPauseMs, 100, ' ms');
// Without an argument, the exit code set by `checkAim` stays in force. The call also ends the
// process if something still holds it open.
process.exit();

async function measure(app: RunningApp): Promise<Round> {
  const { page, services } = app;
  // Process information belongs to the whole browser, so this needs a session with the browser and
  // not with the page.
  const devTools = await page.context().browser()?.newBrowserCDPSession();
  if (!devTools) throw new Error('The browser is gone.');
  // The answer has to be in place before the prompt is sent.
  services.script(deltas);
  await watchFrames(page);
  await page.getByRole('textbox').fill('Tell me everything.');
  await page.locator('#send:enabled').waitFor();

  // Read before the clock starts, so that the reading does not count towards the duration.
  const before = await readTimes(app, devTools);
  const startedAt = performance.now();
  await page.keyboard.press('Enter');
  await page.locator('#turn-status').waitFor({ state: 'hidden' });
  const durationMs = performance.now() - startedAt;
  const after = await readTimes(app, devTools);

  const longestPauseMs = await longestPause(page);
  const names = Object.keys(before) as (keyof Times)[];
  // Turns seconds into microseconds per delta: 0.5 s more processor time gives 0.5 * 1e6 / 20,000
  // = 25 µs.
  const perDelta = names.map((name) => [name, ((after[name] - before[name]) * 1e6) / DELTAS]);
  return { durationMs, longestPauseMs, microsecondsPerDelta: Object.fromEntries(perDelta) };
}

/** Returns the processor time used so far, in seconds. */
async function readTimes(app: RunningApp, devTools: CDPSession): Promise<Times> {
  const { processInfo } = await devTools.send('SystemInfo.getProcessInfo');
  // Several processes can have the same type, so their times are added up. A type without a
  // process gives 0.
  const timeOf = (kind: string) =>
    processInfo.reduce((sum, { type, cpuTime }) => sum + (type === kind ? cpuTime : 0), 0);
  // These two are in microseconds, unlike the `cpuTime` values, which are in seconds.
  const { user, system } = process.cpuUsage();
  return {
    service: (user + system) / 1e6,
    'main process': mainProcessTime(app.pid),
    browser: timeOf('browser'),
    page: timeOf('renderer'),
  };
}

/** Returns `NaN` except on Linux, where `/proc` gives the time in hundredths of a second. */
function mainProcessTime(pid: number): number {
  if (process.platform !== 'linux') return Number.NaN;
  // Items 13 and 14, counted from 0, are the user and system time. This count holds only if the
  // program's name, which comes earlier in the line, contains no space. Values of 120 and 30 give
  // 1.5 seconds.
  const [user, system] = readFileSync(`/proc/${pid}/stat`, 'utf8').split(' ').slice(13, 15).map(Number);
  return ((user ?? 0) + (system ?? 0)) / 100;
}

/** Returns a typical answer with paragraphs, lists and code. */
function createAnswer(): string {
  const sentence = 'The **moon** goes round the earth in about a month, and `we` always see one side of it. ';
  const code = 'const moon = orbit(earth, 27.3);\n'.repeat(8);
  const part = `## The moon\n\n${sentence.repeat(5)}\n\n- first\n- second\n\n\`\`\`js\n${code}\`\`\`\n\n`;
  const length = DELTAS * DELTA_LENGTH;
  // Rounding up makes the text at least long enough, and the cut then gives the exact length, even
  // in the middle of a part.
  return part.repeat(Math.ceil(length / part.length)).slice(0, length);
}
