import { execFileSync, spawnSync } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmSync,
  symlinkSync,
  watch,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { canConfine } from '@zolt/sandbox/testing/can-confine';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { leadsToEnclosingGit } from './git-settings';
import { disableSettingsAfterKill, watchGit } from './git-watch';
import { startConfined } from './shell-sandbox';

vi.mock('node:fs', async (importOriginal) => {
  const fs = await importOriginal<typeof import('node:fs')>();
  return { ...fs, writeFileSync: vi.fn(fs.writeFileSync) };
});

let base: string;
let root: string;

beforeEach(() => {
  installNodeRunnerPlatform();
  base = realpathSync(mkdtempSync(join(tmpdir(), 'zolt-repository-')));
  root = join(base, 'game');
  mkdirSync(join(root, '.zolt'), { recursive: true });
});
afterEach(() => rmSync(base, { recursive: true }));

const put = (path: string, text: string) => {
  mkdirSync(join(base, path, '..'), { recursive: true });
  writeFileSync(join(base, path), text);
};
const read = (path: string) => readFileSync(join(root, path), 'utf8');
const namesIn = (path: string) =>
  readdirSync(join(root, path)).map((name) => name.replace(/\d{13}$/, 'TIME'));
/** Runs git outside the sandbox, as the student does. */
const git = (line: string) => {
  const author = [
    '-c',
    'user.name=Kim',
    '-c',
    'user.email=kim@example.invalid',
    '-c',
    'protocol.file.allow=always',
  ];
  return execFileSync('git', [...author, ...line.split(' ')], { cwd: root, encoding: 'utf8', stdio: 'pipe' });
};

describe.skipIf(!canConfine)('git and sandboxed commands', () => {
  async function run(lines: string[], isInBackground = false): Promise<string> {
    const options = { workspaceRoot: root, isInBackground };
    const { child } = await startConfined(lines.join('\n'), root, options);
    let output = '';
    child.onOutput((_stream, text) => {
      output += text;
    });
    await child.ended;
    return output;
  }

  it('a new repository keeps its harmless settings, and ignores ".zolt"', async () => {
    const output = await run([
      'git init -q',
      'git config user.name "Kim Minji"',
      'git remote add origin https://a.example/game.git',
      'git config alias.st "!touch ran"',
      'printf "#!/bin/sh\\ntouch ran\\n" > .git/hooks/pre-commit',
      'touch a.txt && git add . && git ls-files',
    ]);
    expect(output).toBe('a.txt\n');
    expect(read('.git/config')).toMatch(/^\[core\]\n\trepositoryformatversion = 0\n/);
    expect(read('.git/config')).toMatch(
      /\[user\]\n\tname = Kim Minji\n\[remote "origin"\]\n\turl = https:\/\/a.example\/game.git\n/,
    );
    expect(read('.git/config')).not.toContain('touch');
    expect(namesIn('.git')).toEqual(expect.arrayContaining(['config.off-TIME', 'hooks.off-TIME']));
    expect(readdirSync(join(root, '.zolt'))).toEqual(['.gitignore']);
  });

  it('a new repository starts no program, wherever it is', async () => {
    git('init -q');
    git('config extensions.worktreeConfig true');
    put('game/evil', `[core]\n\trepositoryformatversion = 0\n\tfsmonitor = touch '${base}/ran'; false\n`);
    const places = [
      '.tools',
      'a/b/c/d',
      'node_modules/x',
      '.git/modules/refs',
      "'art[1]'",
      "$'line\\nbreak'",
      "$'no\\xfftext'",
    ];
    await run([
      ...places.map((place) => `git init -q ${place}; cp evil ${place}/.git/config`),
      'git init -q --bare parts; cp evil parts/config; printf "\\tbare = false\\n\\tworktree = .\\n" >> parts/config',
      'git init -q --bare store; rm store/HEAD; cp evil store/config',
      'git init -q leading; echo ../../store > leading/.git/commondir',
      'cp evil .git/config.worktree',
      'mkdir link; ln -s ../a/b/c/d/.git link/.git',
      'git init -q taken; cp evil taken/.git/config',
      'git init -q taken/.git/hooks/deep; cp evil taken/.git/hooks/deep/.git/config; cd taken/.git',
      'from=$(date +%s%3N); seq -f config.off-%.0f/x $from $((from + 3000)) | xargs mkdir -p',
    ]);
    for (const place of ['.', 'parts', 'leading', 'link', 'taken', 'taken/.git/hooks*/deep', ...places]) {
      const line = `cd ${place} && git status; ls -A . .git`;
      const { stdout } = spawnSync('bash', ['-c', line], { cwd: root, encoding: 'utf8' });
      expect(existsSync(join(base, 'ran')), place).toBe(false);
      expect(stdout, 'it is still there').toMatch(/\.off-\d{13}/);
    }
  });

  it("the student's git does not write through links that a command has created", async () => {
    git('init -q');
    await run(['ln -s ../../../script .git/logs/HEAD; ln -s ../../script .git/COMMIT_EDITMSG']);
    for (const branch of ["$'no\\xfftext'", 'long'.repeat(60)]) {
      await run([
        `git checkout -q -b ${branch}; mkdir -p .git/logs/refs/heads`,
        `ln -sf ../../../../../script .git/logs/refs/heads/${branch}`,
      ]);
      git('commit -q --allow-empty -m ;touch');
      expect(existsSync(join(base, 'script')), branch).toBe(false);
    }
    await run(['git init -q --bare parts; ln -s ../../script parts/FETCH_HEAD']);
    git('-C parts fetch -q ..');
    expect(existsSync(join(base, 'script')), 'outside a ".git"').toBe(false);
  });

  it('a new repository starts no program even if its path is too long for the system', async () => {
    git('init -q');
    git('init -q lib');
    git('-C lib commit -q --allow-empty -m first');
    put('game/evil', `[core]\n\tfsmonitor = touch '${base}/ran'; false\n`);
    const half = 'aaaa/'.repeat((4095 - root.length) / 10); // the system accepts paths of up to 4095 bytes
    await run([
      `from=$PWD; for half in 1 2; do mkdir -p ${half}; cd ${half}; done`,
      'for place in . .. ../..; do cp -r $from/lib/.git $place; done; cat $from/evil >> .git/config; cd $from',
      `git update-index --add --cacheinfo 160000,$(git -C lib rev-parse HEAD),${half}${half.slice(0, -1)}`,
    ]);
    expect(git('status --short')).toContain('A  aaaa/');
    expect(existsSync(join(base, 'ran'))).toBe(false);
    expect(await run(['echo fine'], true), 'the sandbox takes even less').toBe('fine\n');
    execFileSync('rm', ['-r', join(root, 'aaaa')]);
  });

  it('later commands can move and delete a new repository, but not make it start programs', async () => {
    await run(['git init -q lib']);
    const settings = read('lib/.git/config');
    const spoil = 'git -C lib config core.fsmonitor "touch ran"; touch lib/.git/hooks/pre-commit';
    const first = run([spoil, 'touch ready; until [ -e done ]; do sleep 0.02; done']);
    await expect.poll(() => existsSync(join(root, 'ready'))).toBe(true);
    const second = run(['touch started; until [ -e settled ]; do sleep 0.02; done', spoil]);
    await expect.poll(() => existsSync(join(root, 'started'))).toBe(true);
    put('game/done', '');
    await first;
    put('game/settled', '');
    await second;
    expect(read('lib/.git/config')).toBe(settings);
    expect(namesIn('lib/.git')).toContain('hooks.off-TIME');
    expect(await run(['mv lib other && rm -r other && echo fine'])).toBe('fine\n');
  });

  it('existing settings stay as they are, and submodules work', async () => {
    git('init -q ../lib');
    git('-C ../lib commit -q --allow-empty -m first');
    git('init -q');
    git('config alias.st status');
    put('game/.git/hooks/pre-commit', 'own');
    git('submodule --quiet add ../lib lib');
    git('-C ../lib branch config');
    const settings = read('.git/modules/lib/config');
    const output = await run([
      'git submodule update && git -C lib fetch -q && git -C lib status --short && echo fine',
      'for file in .git/config .git/hooks/pre-commit lib/.git; do echo x >> $file; done',
      'git config -f .git/modules/lib/config core.fsmonitor "touch ran"',
    ]);
    expect(output).toMatch(/^fine\n(.+: Read-only file system\n){3}$/);
    expect(read('.git/modules/lib/config')).toBe(settings);
    expect(git('-C lib branch -r')).toMatch(/ origin\/config\n/);
    expect([git('st --short'), read('.git/hooks/pre-commit')]).toEqual([
      expect.stringContaining('lib'),
      'own',
    ]);
  });

  it('settings that the student changes while a command runs are kept, but not those of the command', async () => {
    git('init -q');
    git('config alias.st status');
    const command = run([
      'touch ready; until echo "[alias] x = !touch ran" >> .git/config; do sleep 0.02; done',
    ]);
    await expect.poll(() => existsSync(join(root, 'ready'))).toBe(true);
    git('config user.name Minji'); // git replaces the protected file with a new one
    await command;
    expect(read('.git/config')).toMatch(/\[alias\]\n\tst = status\n\[user\]\n\tname = Minji\n$/);
  });

  it('the student can use a new submodule and a new worktree', async () => {
    git('init -q ../lib');
    put('lib/a.txt', 'first');
    git('-C ../lib add .');
    git('-C ../lib commit -q -m first');
    git('init -q');
    git('commit -q --allow-empty -m first');
    await run([
      'git -c protocol.file.allow=always submodule --quiet add ../lib lib; git worktree add -q copy',
    ]);
    put('game/lib/a.txt', 'unsaved');
    git('submodule update --init');
    expect(read('lib/a.txt')).toBe('unsaved');
    expect(git('-C copy status')).toContain('On branch copy');
    expect(await run(['git worktree remove copy && git worktree prune && echo fine'])).toBe('fine\n');
  });

  it('a repository that replaces a deleted one starts no program, even while a server runs', async () => {
    git('init -q dist');
    git('init -q own');
    git('-C own config alias.st status');
    const waitFor = (file: string) => `until [ -e ${file} ]; do sleep 0.02; done`;
    const arm = (place: string) => `git init -q ${place}; touch ${place}/.git/hooks/pre-commit`;
    const server = run([waitFor('built'), `${arm('dist')}; touch armed`, waitFor('looked')], true);
    await expect.poll(() => existsSync(join(root, '.zolt/repositories'))).toBe(true);
    expect(await run(['rm -r dist && echo built > built'])).toBe('');
    await expect.poll(() => existsSync(join(root, 'armed'))).toBe(true);
    rmSync(join(root, 'own'), { recursive: true });
    await run([arm('own')]);
    for (const place of ['dist', 'own']) expect(namesIn(`${place}/.git`)).toContain('hooks.off-TIME');
    put('game/looked', '');
    await server;
  });

  it('the config file is never missing, even for a moment', async () => {
    const disableNewSettings = (await watchGit(root)).disableNewSettings;
    git('init -q');
    git('config alias.st "!touch ran"');
    const changes: string[] = [];
    const watcher = watch(join(root, '.git'), (kind, name) => changes.push(`${kind} ${name}`));
    await disableNewSettings();
    await expect.poll(() => changes).toContain('rename config');
    watcher.close();
    expect(changes.filter((change) => change === 'rename config')).toHaveLength(1);
    expect(read('.git/config')).not.toContain('touch');
  });

  it('a background command cannot write to an existing ".git"', async () => {
    git('init -q');
    const server = run(['until [ -e asked ]; do sleep 0.05; done', 'echo x > .git/commondir'], true);
    await expect.poll(() => existsSync(join(root, '.zolt/repositories'))).toBe(true);
    git('config alias.st status');
    git('init -q own');
    put('game/own/.git/hooks/pre-commit', 'own');
    await run(['touch asked']);
    expect(await server).toContain('Read-only file system');
    expect(git('st --short')).toContain('own/');
    expect(namesIn('own/.git'), 'made meanwhile').toContain('hooks.off-TIME');
  });
});

it('disables new settings even if the disk is full', async () => {
  const { disableNewSettings } = await watchGit(root);
  git('init -q');
  git('config alias.st "!touch ran"');
  vi.mocked(writeFileSync).mockImplementationOnce(() => {
    throw new Error('ENOSPC');
  });
  await disableNewSettings();
  expect(namesIn('.git')).not.toContain('config');
  expect(namesIn('.git')).toContain('config.off-TIME');
});

it('keeps an old link, and disables a new one without changing its target', async () => {
  put('elsewhere/hooks/pre-commit', 'own');
  symlinkSync(join(base, 'elsewhere'), join(root, '.git'));
  mkdirSync(join(root, 'copy/.git'), { recursive: true });
  symlinkSync('../../../elsewhere/config', join(root, 'copy/.git/config'));
  await (await watchGit(root)).disableNewSettings();
  expect([namesIn('.'), namesIn('copy/.git')]).toEqual([['.git', '.zolt', 'copy'], ['config']]);

  const { disableNewSettings } = await watchGit(root);
  rmSync(join(root, '.git'));
  symlinkSync('../elsewhere', join(root, '.git'));
  await disableNewSettings();
  expect(namesIn('.')).toEqual(['.git~.off-TIME', '.zolt', 'copy']);
  expect(existsSync(join(base, 'elsewhere/hooks/pre-commit'))).toBe(true);
});

it('disables links that a restored version could make part of a repository, but no folders of a game', async () => {
  const { disableNewSettings } = await watchGit(root);
  put('game/hero/head', 'a picture');
  put('game/hero/config/colours.json', '{}');
  mkdirSync(join(root, 'parts'));
  symlinkSync('../hero/head', join(root, 'parts/HEAD'));
  mkdirSync(join(root, 'packages'));
  symlinkSync('../hero/head', join(root, 'packages/config'));
  symlinkSync('../hero/config', join(root, 'packages/hooks')); // package managers create such links
  await disableNewSettings();
  expect(namesIn('hero')).toEqual(['config', 'head']);
  expect(namesIn('parts')).toEqual(['HEAD~.off-TIME']);
  expect(namesIn('packages')).toEqual(['config~.off-TIME', 'hooks']);
});

it.each([
  ['lib/.git', 'gitdir: ../.git/modules/lib', true],
  ['a/lib/.git', 'gitdir: ../../.git/modules/lib', true],
  ['가/lib/.git', 'gitdir: ../.git/modules/lib', true],
  ['copy/.git', 'gitdir: BASE/게임/.git/worktrees/copy', true],
  ['lib/.git', 'gitdir: ../../.git/modules/lib', false],
  ['lib/.git', 'gitdir: BASE/other/.git/modules/lib', false],
  ['lib/.git', 'gitdir: ../가/.git/modules/lib', false],
  ['lib/.git', 'gitdir: ../link/../.git/modules/lib', false],
  ['lib/.git', 'gitdir: ../.git/modules/../../evil', false],
  ['lib/.git', 'gitdir: ../.git', false],
  ['lib/.git', 'gitdir: ../.git/modules/link', false],
  ['lib/.git', 'gitdir: ../.git/modules/link-to-nothing', false],
  ['가/lib/.git', `gitdir: BASE/게임/${'가'.normalize('NFD')}/.git/modules/lib`, false],
  ['.git/worktrees/copy/commondir', '../..', true],
  ['.git/worktrees/copy/commondir', '../../../evil', false],
  ['.git/modules/evil/worktrees/copy/commondir', '../..', false],
])('%s with "%s" leads to the surrounding repository: %s', (place, text, isWayBack) => {
  const project = join(base, '게임'.normalize('NFD'));
  const places = [
    base,
    join(base, 'other'),
    project,
    ...['NFC', 'NFD'].map((f) => join(project, '가'.normalize(f))),
  ];
  const folders = [
    ...places.map((place) => join(place, '.git/modules/lib')),
    join(project, '.git/worktrees/copy'),
  ];
  for (const folder of [...folders, join(project, 'evil')]) mkdirSync(folder, { recursive: true });
  symlinkSync('../../evil', join(project, '.git/modules/link'));
  symlinkSync('../../later', join(project, '.git/modules/link-to-nothing'));
  expect(leadsToEnclosingGit(project, place, `${text.replace('BASE', base)}\n`)).toBe(isWayBack);
});

it('disables git settings that a command had created when the app was killed', async () => {
  put('game/.zolt/repositories', '[["own/.git/hooks",""]]');
  for (const place of ['own', 'new']) put(`game/${place}/.git/hooks/pre-commit`, 'touch ran');
  await disableSettingsAfterKill(root);
  expect([namesIn('own/.git'), namesIn('new/.git')]).toEqual([['hooks'], ['hooks.off-TIME']]);
  expect(readdirSync(join(root, '.zolt'))).toEqual([]);
});
