import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { mt } from '@zolt/agent-runtime/i18n/main-texts';
import { createMemoryShell } from '@zolt/desktop-shell/memory/memory-shell';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { readConfig } from '../config';
import { createTestComputer, type TestComputer } from '../testing/start-main';
import { createProjectSkills } from './project-skills';

let computer: TestComputer;
beforeEach(async () => {
  computer = await createTestComputer();
});
afterEach(() => computer.close());

const PROJECT_CHANGED = '프로젝트가 변경되었습니다. 스킬 라이브러리를 다시 열어 주세요.';

it('adds, updates, replaces and removes a project’s skills, and tells its agent', async () => {
  const { services, folder } = computer;
  const ownFolder = join(folder, 'my-skill');
  const app = await computer.start({ answerFolder: () => ownFolder });
  app.window.finishLoading();
  const { workspaceKey, library } = await app.ask('SKILL_LIB_GET');
  expect(workspaceKey).toBe(folder);
  expect(library.map(({ name }) => name)).toEqual(['bug-hunt', 'pixel-game', 'study-quiz']);

  const request = { name: 'pixel-game', workspaceKey };
  const added = await app.ask('SKILL_LIB_INSTALL', request);
  expect(added).toMatchObject({ view: { installed: [{ name: 'pixel-game', installedVersion: 1 }] } });
  expect(added.error).toBeUndefined();
  expect(added.view.library.map(({ name }) => name)).toEqual(['bug-hunt', 'study-quiz']);
  await app.ask('SEND_MESSAGE', { text: 'hello' });
  expect(services.modelRequests().at(-1)?.systemPrompt).toContain('- pixel-game: ');
  expect(await app.ask('SKILL_LIB_INSTALL', request)).toMatchObject({
    error: "'pixel-game' 스킬은 이미 설치되어 있습니다.",
  });

  const next = { name: 'pixel-game', description: 'Better.', whenToUse: 'always', instructions: 'Play.' };
  services.platform.publishSkill(next);
  expect((await app.ask('SKILL_LIB_GET')).installed).toMatchObject([{ version: 1, updateAvailable: true }]);
  const { installed } = (await app.ask('SKILL_LIB_UPDATE', request)).view;
  expect(installed).toEqual([
    { name: 'pixel-game', description: 'Better.', whenToUse: 'always', version: 2, installedVersion: 2 },
  ]);

  await mkdir(ownFolder);
  await writeFile(join(ownFolder, 'SKILL.md'), '---\nname: pixel-game\ndescription: Mine.\n---\nMine.');
  const imported = await app.ask('SKILL_LIB_IMPORT_FOLDER', { workspaceKey });
  expect(imported.view.installed).toEqual([{ name: 'pixel-game', description: 'Mine.' }]);
  expect(await app.ask('SKILL_LIB_UPDATE', request)).toMatchObject({
    error: '마켓플레이스에서 설치한 스킬만 업데이트할 수 있습니다. 로컬 스킬은 변경하지 않았습니다.',
  });

  expect((await app.ask('SKILL_LIB_REMOVE', request)).view.installed).toEqual([]);
  services.disturb(({ path }) => (path.startsWith('/api/zolt-agent/skills') ? 'lost' : undefined));
  expect((await app.ask('SKILL_LIB_INSTALL', request)).view.installed).toMatchObject([{ version: 2 }]);
  expect(await app.ask('SKILL_LIB_INSTALL', { ...request, name: 'bug-hunt' })).toMatchObject({
    error: mt('error.skillsUnreachable'),
  });
  services.disturb(() => ({ filtered: 403 }));
  expect(await app.ask('SKILL_LIB_INSTALL', { ...request, name: 'bug-hunt' })).toMatchObject({
    failure: { code: 'unreachable' },
  });
  await expect(app.ask('SKILL_LIB_REMOVE', { ...request, workspaceKey: '/elsewhere' })).rejects.toThrow(
    PROJECT_CHANGED,
  );
});

it('removes a skill from the folder that contains it, and leaves other skills alone', async () => {
  const ownFolder = join(computer.folder, 'own');
  const app = await computer.start({ answerFolder: () => ownFolder });
  const skills = join(computer.folder, '.zolt', 'skills');
  for (const [folder, name] of [
    ['first', 'second'],
    ['second', 'third'],
  ] as const) {
    await mkdir(join(skills, folder), { recursive: true });
    await writeFile(join(skills, folder, 'SKILL.md'), `---\nname: ${name}\ndescription: x\n---\n`);
  }
  const request = { name: 'second', workspaceKey: computer.folder };
  expect(await app.ask('SKILL_LIB_REMOVE', { ...request, name: '' })).toMatchObject({
    failure: { code: 'skillFolderInvalid' },
  });
  const { view } = await app.ask('SKILL_LIB_REMOVE', request);
  expect(view.installed.map(({ name }) => name)).toEqual(['third']);
  expect(await readdir(skills)).toEqual(['second']);

  await mkdir(ownFolder);
  await writeFile(join(ownFolder, 'SKILL.md'), '---\nname: second\ndescription: x\n---\n');
  const imported = await app.ask('SKILL_LIB_IMPORT_FOLDER', { workspaceKey: computer.folder });
  expect(imported.error).toContain("'third'");
  expect(imported.view.installed.map(({ name }) => name)).toEqual(['third']);
});

it('deletes only the skill’s own folder, and keeps the student’s changes', async () => {
  const app = await computer.start();
  app.window.finishLoading();
  const skills = join(computer.folder, '.zolt', 'skills');
  const write = (folder: string, text: string) =>
    mkdir(join(skills, folder), { recursive: true }).then(() =>
      writeFile(join(skills, folder, 'SKILL.md'), text),
    );
  const request = { name: 'pixel-game', workspaceKey: computer.folder };
  await write('pixel-game', '---\nname: "pixel-game\n---\nMine, with a quote missing.');
  expect((await app.ask('SKILL_LIB_INSTALL', request)).keptIn).toBe('.zolt/replaced-skills/pixel-game');
  const untouched = await app.ask('SKILL_LIB_REMOVE', request);
  expect([untouched.keptIn, await readdir(skills)]).toEqual([undefined, []]);

  await app.ask('SKILL_LIB_INSTALL', request);
  const copy = '---\nname: pixel-game\ndescription: My copy.\n---\n';
  await write('zz-my-copy', copy);
  await writeFile(join(skills, 'pixel-game', 'notes.txt'), 'mine');
  const removed = await app.ask('SKILL_LIB_REMOVE', request);
  expect(removed.keptIn).toBe('.zolt/replaced-skills/pixel-game-2');
  expect(removed.view.installed).toMatchObject([{ description: 'My copy.' }]);
  const kept = await app.ask('SKILL_LIB_REMOVE', request);
  expect(await readFile(join(computer.folder, kept.keptIn ?? '', 'SKILL.md'), 'utf8')).toBe(copy);
  expect(kept.view.installed).toEqual([]);
});

it('changes neither project when the student opens another one during a download', async () => {
  const other = join(computer.folder, 'other');
  await mkdir(other);
  const hosts = { currentWorkspaceRoot: computer.folder };
  const reloadAgentSkills = vi.fn();
  const { handlers } = createProjectSkills({
    shell: createMemoryShell({ userDataDir: join(computer.folder, 'data') }),
    state: { currentAccount: { token: computer.services.token, accountKey: 'acct:1' } },
    hosts,
    replacement: { reloadAgentSkills },
    config: readConfig({ ZOLT_WEB_URL: computer.services.webUrl }),
  } as unknown as Parameters<typeof createProjectSkills>[0]);
  computer.services.disturb(({ path }) => {
    if (path.endsWith('/bug-hunt')) hosts.currentWorkspaceRoot = other;
    return undefined;
  });
  const request = { name: 'bug-hunt', workspaceKey: computer.folder };
  expect(await handlers.SKILL_LIB_INSTALL?.(request)).toMatchObject({
    view: { workspaceKey: other, installed: [] },
    error: PROJECT_CHANGED,
  });
  for (const root of [computer.folder, other]) {
    expect(await readdir(join(root, '.zolt', 'skills')).catch(() => [])).toEqual([]);
  }
  expect(reloadAgentSkills).not.toHaveBeenCalled();
});
