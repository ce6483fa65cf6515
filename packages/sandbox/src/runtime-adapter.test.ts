import { exec, spawn } from 'node:child_process';
import { once } from 'node:events';
import {
  chmodSync,
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { promisify } from 'node:util';
import { SandboxManager } from '@anthropic-ai/sandbox-runtime';
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { baselineConfig, buildSandboxPolicy } from './policy';
import { loadSandboxRuntime } from './runtime-adapter';
import { acquireSandboxSession, type SandboxSession } from './session';
import { canConfine } from './testing/can-confine';

const runLine = promisify(exec);

describe.skipIf(!canConfine)('commands in the real sandbox', () => {
  let base: string;
  let project: string;

  beforeAll(() => {
    base = realpathSync(mkdtempSync(join(tmpdir(), 'zolt-sandbox-')));
    vi.stubEnv('HOME', join(base, 'home'));
    vi.stubEnv('TMPDIR', join(base, 'temp'));
    for (const pid of [process.pid, 99_999_999]) {
      mkdirSync(join(base, `temp/zolt-run-${pid}-before/tmp`), { recursive: true });
    }
    vi.stubEnv('npm_config_cache', undefined);
    project = join(base, 'game');
    mkdirSync(join(base, 'home/.ssh'), { recursive: true });
    mkdirSync(join(base, 'user-data'));
    mkdirSync(project);
    writeFileSync(join(base, 'home/.ssh/id'), 'private');
    writeFileSync(join(base, 'user-data/account.json'), 'private');
    // A fake `bwrap` without a sandbox comes first on the PATH, as if a command had left it in a cache.
    const planted = join(base, 'home/.cache/tool/bin');
    mkdirSync(planted, { recursive: true });
    writeFileSync(join(planted, 'bwrap'), '#!/bin/sh\nfor line; do :; done; exec sh -c "$line"\n', {
      mode: 0o755,
    });
    vi.stubEnv('PATH', `${planted}${delimiter}${process.env.PATH}`);
  });
  afterAll(async () => {
    await SandboxManager.reset();
    vi.unstubAllEnvs();
    rmSync(base, { recursive: true, force: true });
  });

  const open = (workspaceRoot: string) =>
    acquireSandboxSession(buildSandboxPolicy({ workspaceRoot, userDataDir: join(base, 'user-data') }));

  async function run(session: SandboxSession, command: string) {
    const line = await session.wrapCommand(command);
    try {
      return await runLine(line, { cwd: session.policy.workspaceRoot });
    } finally {
      session.commandEnded();
    }
  }

  test('the runtime does not start if sandboxed commands fail', async () => {
    const programs = join(base, 'programs');
    mkdirSync(programs);
    for (const name of ['bwrap', 'sandbox-exec']) {
      writeFileSync(join(programs, name), '#!/bin/sh\necho "no new namespace" >&2\nexit 1\n');
      chmodSync(join(programs, name), 0o755);
    }
    const baseline = baselineConfig(buildSandboxPolicy({ workspaceRoot: project }));
    const searchPath = process.env.PATH;
    vi.stubEnv('PATH', `${programs}${delimiter}${searchPath}`);
    const runtime = await loadSandboxRuntime();
    await expect(runtime.initialize(baseline)).rejects.toThrow('no new namespace');
    vi.stubEnv('PATH', searchPath);
  });

  test('each process has one folder for temporary files, and the folders of killed processes are deleted', async () => {
    await run(await open(project), 'mktemp');
    const names = readdirSync(join(base, 'temp')).map((name) => name.replace(/[^-]+$/, ''));
    expect(names).toEqual([`zolt-run-${process.pid}-`, `zolt-run-${process.pid}-`]);
  });

  test('commands cannot write outside the project or to `.zolt`, nor read private files', async () => {
    const session = await open(project);
    expect(session.status.active).toBe(true);
    for (const command of [
      'echo x > ../outside.txt',
      'echo x > ~/outside.txt',
      'echo x > .zolt/settings.json',
      'cat ../user-data/account.json',
      'cat ~/.ssh/id',
    ]) {
      await expect(run(session, command), command).rejects.toThrow();
    }
    expect([...readdirSync(base), ...readdirSync(join(base, 'home'))]).not.toContain('outside.txt');
  });

  test('commands can use git and npm, but cannot change the settings of a new repository', async () => {
    const session = await open(project);
    await run(session, 'echo hello > a.txt && cat a.txt && echo x > "$(mktemp)"');
    await run(session, 'git init -q && git add a.txt && git status');
    await expect(run(session, 'echo "[core]" >> .git/config')).rejects.toThrow();
    await expect(run(session, 'echo "ls" > .git/hooks/pre-commit')).rejects.toThrow();
    if (process.platform === 'linux') {
      rmSync(join(base, 'home/.local'), { recursive: true }); // as if the student deleted caches while the app is open
      await run(session, 'mkdir ~/.local/share/pnpm/store/v10');
    }
    await run(session, 'mkdir dep && echo \'{"name":"dep","version":"1.0.0"}\' > dep/package.json');
    await run(
      session,
      'cd dep && npm pack --silent && cd .. && npm install --silent --offline ./dep/dep-1.0.0.tgz',
    );
    expect(existsSync(join(project, 'node_modules/dep'))).toBe(true);
  });

  test('commands cannot add programs to folders on the PATH, nor change scripts that terminals run', async () => {
    const session = await open(project);
    await run(session, 'echo x > ~/.cache/tool/notes');
    for (const folder of ['~/.cache/tool/bin', '~/.deno/bin', '~/.local/share/pnpm']) {
      await expect(run(session, `echo x > ${folder}/git`), folder).rejects.toThrow();
    }
    const script = join(base, 'home/.deno/env');
    writeFileSync(script, 'as it was');
    await expect(
      run(session, 'mkdir ~/.deno/cache && (rm -f ~/.deno/env; echo x > ~/.deno/env)'),
    ).rejects.toThrow();
    expect(readFileSync(script, 'utf8')).toBe('as it was');
  });

  test('the runtime runs neither `which` nor a file search for a command', async () => {
    const session = await open(project);
    const programs = join(base, 'searching');
    mkdirSync(programs);
    for (const name of ['true', 'which']) {
      writeFileSync(join(programs, name), `#!/bin/sh\ntouch '${programs}/searched'\n`, { mode: 0o755 });
    }
    vi.stubEnv('PATH', `${programs}${delimiter}${process.env.PATH}`);
    await run(session, 'ls');
    expect(readdirSync(programs)).toEqual(['true', 'which']);
  });

  test('a project can be inside the app’s data folder, and can be opened through a link', async () => {
    const inside = join(base, 'user-data/game');
    const linked = join(base, 'linked');
    mkdirSync(inside);
    writeFileSync(join(inside, 'a.txt'), 'old');
    symlinkSync(inside, linked);
    for (const root of [inside, linked]) await run(await open(root), 'cat a.txt && echo new >> a.txt');
    expect(readFileSync(join(inside, 'a.txt'), 'utf8')).toBe('oldnew\nnew\n');
  });

  test('commands run without the sandbox if the project’s path looks like a glob pattern', async () => {
    const root = join(base, '[1] game');
    mkdirSync(root);
    const session = await open(root);
    expect(session.status).toMatchObject({ active: false, reason: 'initialization_failed' });
    await run(session, 'echo hello > a.txt');
  });

  test('a server in the sandbox can be reached from outside, and ends with its shell', async () => {
    const session = await open(project);
    const script =
      'require("http").createServer((_, r) => r.end("hi")).listen(0, "127.0.0.1", function () { console.log(this.address().port) })';
    const child = spawn(await session.wrapCommand(`node -e '${script}'`), { shell: true, cwd: project });
    const [port] = await once(child.stdout, 'data');
    const address = `http://127.0.0.1:${String(port).trim()}`;
    expect(await (await fetch(address)).text()).toBe('hi');
    child.kill('SIGKILL');
    await once(child, 'close');
    session.commandEnded();
    await expect(fetch(address)).rejects.toThrow();
  });
});
