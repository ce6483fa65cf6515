import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { existsSync, mkdirSync, mkdtempSync, readFileSync, realpathSync, writeFileSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { type AddressInfo, createServer } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { SandboxManager } from '@anthropic-ai/sandbox-runtime';
import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { canConfine } from '@zolt/sandbox/testing/can-confine';
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest';
import { bundleScript } from '../../testing/bundle-script';
import {
  addBackgroundShell,
  endAllCommands,
  killAllBackgroundShells,
  killBackgroundShell,
  listBackgroundShells,
  onBackgroundShellsChanged,
} from './background-shells';
import { stopEveryCommand } from './command-process';
import { isCommandListening } from './listening-commands';
import { describeShellSandbox, startShellSandbox } from './shell-sandbox';
import { executeTerminalKill, executeTerminalOutput, executeTerminalRun } from './terminal-tools';

/** A server that writes its URL to a file, and prints it in the format of Python's web server. */
const SERVER = `require('http')
  .createServer((_, response) => response.end('hi'))
  .listen(0, '127.0.0.1', function () {
    const address = 'http://127.0.0.1:' + this.address().port + '/';
    require('fs').writeFileSync(process.argv[2], address);
    console.log('Serving (' + address + ') ...');
  });
process.on('SIGTERM', () => {
  require('fs').writeFileSync('asked', '');
  if (!process.argv[3]) process.exit();
});`;

let workspaceRoot: string;

beforeEach(() => {
  installNodeRunnerPlatform();
  vi.stubEnv('ZOLT_SANDBOX', '0');
  workspaceRoot = realpathSync(mkdtempSync(join(tmpdir(), 'zolt-terminal-')));
  writeFileSync(join(workspaceRoot, 'server.js'), SERVER);
});
afterEach(async () => {
  vi.useRealTimers();
  vi.unstubAllEnvs();
  killAllBackgroundShells();
  // Retries, because a server that is being stopped may still write a file.
  await rm(workspaceRoot, { recursive: true, force: true, maxRetries: 10 });
});

/** Waits up to a minute for the URL of a background command, because the machine may be busy. */
const run = (command: string, input: object = {}) =>
  executeTerminalRun(
    { command, ...input },
    { workspaceRoot, toolUseId: 'call_1', backgroundGraceMs: 60_000 },
  );
const textOf = ([item]: ToolContentItem[]) => (item?.type === 'text' ? item.text : undefined);
const errorOf = ([item]: ToolContentItem[]) => (item?.type === 'error' ? item.message : undefined);
const addressIn = (file: string) =>
  vi.waitFor(() => {
    const address = readFileSync(join(workspaceRoot, file), 'utf8');
    expect(address).not.toBe('');
    return address;
  });
const expectGone = (address: string) => vi.waitFor(() => expect(fetch(address)).rejects.toThrow());

describe('a command in the foreground', () => {
  test('does not start if it matches a denied pattern', async () => {
    expect(errorOf(await run('touch started; sudo true'))).toBe(
      'Blocked by command policy: sudo is not allowed. (command was: touch started; sudo true)',
    );
    expect(existsSync(join(workspaceRoot, 'started'))).toBe(false);
  });

  test.each([
    [undefined, '.', ''],
    ['', '.', ''],
    ['src/..', '.', ''],
    ['./src', './src', '/src'],
  ])('runs in cwd %j', async (cwd, label, folder) => {
    mkdirSync(join(workspaceRoot, 'src'));
    const text = textOf(await run('pwd', cwd === undefined ? {} : { cwd }));
    expect(text).toMatch(`(cwd=${label}, exit=0, `);
    expect(text).toMatch(`--- stdout ---\n${workspaceRoot}${folder}`);
  });

  test.each([
    ['missing/', "cwd 'missing' does not exist or is not a directory."],
    ['server.js', "cwd 'server.js' does not exist or is not a directory."],
    ['../', "path '../' resolves outside the workspace"],
  ])('does not run in cwd %j', async (cwd, message) => {
    expect(errorOf(await run('pwd', { cwd }))).toBe(message);
  });

  test("returns its output and exit code, and gets no API keys from the app's environment", async () => {
    vi.stubEnv('GAME_API_KEY', 'private');
    expect(textOf(await run('true'))).toMatch(/^\$ true\n\(cwd=\., exit=0, \d+ ms\)$/);
    expect(errorOf(await run('printf "안녕$GAME_API_KEY"; echo no >&2; exit 3'))).toMatch(
      /, exit=3, \d+ ms\)\n--- stdout ---\n안녕\n--- stderr ---\nno$/,
    );
    expect(errorOf(await run('kill -9 $$'))).toMatch(', exit=null, ');
    expect(errorOf(await run('echo \0'))).toMatch(', exit=null, ');
  });

  test('keeps the beginning of a long output', async () => {
    const text = textOf(
      await run("head -c 59999 /dev/zero | tr '\\0' b; printf 😀; head -c 70000 /dev/zero"),
    );
    // The emoji was cut in half, so it is replaced.
    expect(text).toMatch(/ ms, output truncated\)\n--- stdout ---\nb{59999}\uFFFD$/);
  });

  test('returns even if a child process that still runs keeps the output open', async () => {
    expect(textOf(await run('sleep 60 &'))).toContain(', exit=0, ');
  });

  test('is stopped when the turn is cancelled, and says so in its result', async () => {
    const turn = new AbortController();
    const options = { workspaceRoot, toolUseId: 'call_1', signal: turn.signal };
    const result = executeTerminalRun({ command: 'node server.js address; true' }, options);
    const address = await addressIn('address');
    turn.abort();
    expect(errorOf(await result)).toContain(', stopped by the student)');
    await expectGone(address);
  });

  test('is stopped at its timeout with all its child processes, which are killed if necessary', async () => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] });
    const result = run('node server.js address stubborn; true', { timeoutMs: 600_000 });
    const address = await addressIn('address');
    vi.advanceTimersByTime(600_000);
    await vi.waitFor(async () => expect(errorOf(await result)).toMatch(', TIMED OUT at 600000ms)'));
    vi.advanceTimersByTime(2_000);
    await expectGone(address);
  });
});

describe('a command in the background', () => {
  const start = async (command: string) => {
    const text = textOf(await run(command, { background: true })) ?? '';
    return { text, shellId: /background shell (\w{6}) started/.exec(text)?.[1] ?? '' };
  };

  test('returns its URL, is listed, and ends when it is stopped', async () => {
    const changed = vi.fn();
    const stopListening = onBackgroundShellsChanged(changed);
    const { text, shellId } = await start('node server.js address; true');
    const address = await addressIn('address');
    expect(changed).toHaveBeenCalledTimes(2);
    expect(text).toContain(`stillRunning: true, cwd=.)\npreview URL: ${address}\n--- stdout ---\nServing`);
    expect(listBackgroundShells()).toMatchObject([{ id: shellId, status: 'running', previewUrl: address }]);
    expect(await (await fetch(address)).text()).toBe('hi');

    expect(errorOf(await executeTerminalKill({ shellId }, { workspaceRoot: '/elsewhere' }))).toBe(
      `No background shell with id '${shellId}'.`,
    );
    expect(textOf(await executeTerminalKill({ shellId }, { workspaceRoot }))).toBe(
      `Shell ${shellId} terminated (SIGTERM; SIGKILL follows if it doesn't exit).`,
    );
    await expectGone(address);
    expect(changed.mock.calls.length).toBeGreaterThan(2);
    stopListening();
    expect(killBackgroundShell(shellId)).toBe(false);
    expect(textOf(await executeTerminalKill({ shellId }, { workspaceRoot }))).toBe(
      `Shell ${shellId} is already killed.`,
    );
  });

  test('counts as listening on its own port, but not on one that it only prints', async () => {
    await start('(node server.js address &); sleep 60');
    expect(await isCommandListening(Number(new URL(await addressIn('address')).port))).toBe(true);
    const other = createServer().listen(0, '127.0.0.1');
    await once(other, 'listening');
    const { port } = other.address() as AddressInfo;
    await start(`echo http://localhost:${port}/; sleep 60`);
    expect(await isCommandListening(port)).toBe(false);
    other.close();
  });

  test('does not block the app when a long control sequence follows its URL', async () => {
    const startedAt = performance.now();
    await start(`printf 'http://localhost:1\\033'; printf '%90000s' | sed 's/ /;#/g'; sleep 60`);
    await expect.poll(() => listBackgroundShells()[0]?.previewUrl).toBe('http://localhost:1');
    expect(performance.now() - startedAt).toBeLessThan(5_000);
  });

  test('returns each line of its output once, even after an invalid filter', async () => {
    const { shellId } = await start(
      'echo http://localhost:1; until [ -e go ]; do sleep 0.02; done; printf "one\\ntwo\\n"',
    );
    const read = (filter?: string) =>
      executeTerminalOutput({ shellId, ...(filter && { filter }) }, { workspaceRoot });
    expect(textOf(await read())).toBe(`(shell ${shellId}: running)\n(no new output)`);

    writeFileSync(join(workspaceRoot, 'go'), '');
    await vi.waitFor(() => expect(listBackgroundShells()).toMatchObject([{ status: 'exited' }]));
    expect(errorOf(await read('('))).toMatch(/^Invalid filter regex: ./);
    expect(errorOf(await read('(x|.){1,1000}z'))).toMatch(/^Invalid filter regex: .*too costly/);
    expect(textOf(await read('^t'))).toBe(`(shell ${shellId}: exited with code 0)\n--- stdout ---\ntwo`);
    expect(textOf(await read())).toBe(`(shell ${shellId}: exited with code 0)\n(no new output)`);

    const changed = vi.fn();
    const stopListening = onBackgroundShellsChanged(changed);
    killAllBackgroundShells('/elsewhere');
    expect(listBackgroundShells(workspaceRoot)).toHaveLength(1);
    killAllBackgroundShells();
    expect(listBackgroundShells()).toEqual([]);
    expect(changed).not.toHaveBeenCalled();
    stopListening();
  });

  test.each([
    ['echo done', 'text', 'exited immediately — exit=0, cwd=.)\n--- stdout ---\ndone'],
    ['exit 1', 'error', 'exited immediately — exit=1, cwd=.)'],
    ['echo \0', 'error', 'exited immediately — exit=null, cwd=.)'],
  ])('reports that the command has already ended: %j', async (command, type, ending) => {
    const [item] = await run(command, { background: true });
    expect(item?.type).toBe(type);
    expect(item && 'text' in item ? item.text : errorOf(item ? [item] : [])).toMatch(ending);
  });

  test('returns its whole URL, even if it is printed in colour and in pieces', async () => {
    const { text } = await start(
      "printf '\\033[36mhttp://localhost:\\033[1m51'; sleep 0.05; printf '73\\033[22m/\\033[39m\\n'; sleep 60",
    );
    expect(text).toContain('\npreview URL: http://localhost:5173/\n');
  });

  test('returns its URL even if no line end follows', async () => {
    const { text } = await start('printf "Ready: http://localhost:5173"; sleep 60');
    expect(text).toContain('\npreview URL: http://localhost:5173\n');
  });

  test('keeps the end of a long output', async () => {
    const { text } = await start("head -c 250000 /dev/zero | tr '\\0' b; echo http://localhost:1; sleep 60");
    expect(text).toMatch(/--- stdout ---\n…\[earlier output truncated\]\nb+http:\/\/localhost:1\n/);
    expect(/b{100,}/.exec(text)?.[0]).toHaveLength(60_000 - 'http://localhost:1\n'.length);
  });
});

test('endAllCommands ends every command and the processes that it left running', async () => {
  const foreground = run('node server.js foreground stubborn; true');
  await run('node server.js background; true', { background: true });
  await run('node server.js leftover > log 2>&1 &');
  const addresses = await Promise.all(['foreground', 'background', 'leftover'].map(addressIn));
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'performance'] });
  const ended = endAllCommands();
  await vi.advanceTimersByTimeAsync(2_000);
  await ended;
  for (const address of addresses) await expectGone(address);
  expect(errorOf(await foreground)).toMatch(', exit=null, ');
  expect(listBackgroundShells()).toEqual([]);
});

test('endAllCommands waits for the check of git settings after a background command', async () => {
  const steps: string[] = [];
  const ended = stopEveryCommand()
    .then(() => wait(100))
    .then(() => steps.push('looked'));
  const child = { exited: Promise.resolve(), ended, onOutput() {}, stop() {} };
  addBackgroundShell({ command: 'npm start', child, cwdLabel: '.', owner: workspaceRoot });
  await endAllCommands();
  expect(steps).toEqual(['looked']);
});

test.runIf(process.platform === 'linux')('all commands end when the app is killed', async () => {
  const app = join(workspaceRoot, 'app.mjs');
  const contents = `
    import { startCommand } from './command-process';
    for (const line of ['node server.js address', 'setsid node server.js escaped']) {
      startCommand(line, { cwd: process.argv[2], env: process.env });
    }`;
  await bundleScript(contents, import.meta.dirname, app);
  const running = spawn(process.execPath, [app, workspaceRoot]);
  const addresses = await Promise.all(['address', 'escaped'].map(addressIn));
  running.kill('SIGKILL');
  for (const address of addresses) await expectGone(address);
});

test('the sandbox is told when each of its commands ends, and reports what it blocked', async () => {
  const session = await startShellSandbox({ workspaceRoot });
  const commandEnded = vi.spyOn(session, 'commandEnded');
  vi.spyOn(session, 'annotateFailure').mockImplementation((id, stderr) => `${stderr}blocked in ${id}`);
  expect(errorOf(await run('exit 1'))).toMatch('--- stderr ---\nblocked in call_1');
  await run('exit 1', { background: true });
  await run('echo \0');
  expect(commandEnded).toHaveBeenCalledTimes(3);

  vi.spyOn(session, 'wrapCommand').mockRejectedValueOnce(new Error('no line'));
  await expect(run('true')).rejects.toThrow('no line');
  expect(commandEnded).toHaveBeenCalledTimes(3);

  const ofCancelledTurn = { workspaceRoot, toolUseId: 'call_1', signal: AbortSignal.abort() };
  await expect(executeTerminalRun({ command: 'touch started' }, ofCancelledTurn)).rejects.toThrow(
    'cancelled',
  );
  expect(existsSync(join(workspaceRoot, 'started'))).toBe(false);
  expect(commandEnded).toHaveBeenCalledTimes(4);
});

test.skipIf(!canConfine)(
  'a folder counts as confined once its sandbox has started, and a server inside can be reached until it is stopped',
  async () => {
    vi.stubEnv('ZOLT_SANDBOX', undefined);
    expect(describeShellSandbox(workspaceRoot).active).toBe(false);
    await startShellSandbox({ workspaceRoot });
    expect(describeShellSandbox(workspaceRoot).active).toBe(true);
    expect(describeShellSandbox('/elsewhere').active).toBe(false);
    await run('node server.js address; true', { background: true });
    const [shell] = listBackgroundShells();
    const address = await addressIn('address');
    expect(shell?.previewUrl).toBe(address);
    expect(await (await fetch(address)).text()).toBe('hi');
    expect(await isCommandListening(Number(new URL(address).port))).toBe(true);
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] }); // stops the timer that would kill a slow server
    killBackgroundShell(shell?.id ?? '');
    await expect.poll(() => existsSync(join(workspaceRoot, 'asked'))).toBe(true);
    await expectGone(address);
    await SandboxManager.reset();
  },
);
