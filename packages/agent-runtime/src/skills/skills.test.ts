import { randomUUID } from 'node:crypto';
import { chmod, mkdir, mkdtemp, readdir, readFile, rm, stat, symlink, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { translate } from '../i18n/catalog';
import { installMarketplacePackage } from './marketplace/install';
import { LOCK_FILE, readMarketplaceLock, setMarketplaceInstallRecordUnlocked } from './marketplace/lock';
import { marketplacePackageChecksum } from './marketplace/package';
import { readSkillFolder } from './skill-folder';
import { importSkillFromDir } from './skill-library';
import { parseSkillMarkdown } from './skill-markdown';

let base: string;
beforeEach(async () => {
  installNodeRunnerPlatform();
  base = await mkdtemp(join(tmpdir(), 'zolt-skills-'));
});
afterEach(() => rm(base, { recursive: true }));

async function write(path: string, text: string): Promise<void> {
  await mkdir(dirname(join(base, path)), { recursive: true });
  await writeFile(join(base, path), text);
}

test.each([
  ['---\r\na: 1 # one\r\n# no: 2\r\n : 3\r\nb\r\na: 2\r\n---\r\n\r\nBody\r\n', { a: '2' }, 'Body'],
  [
    '---\nmetadata:\n  version: 2\na: >\n  Draws\n  trees.\n\n  Also: at night.\nb: |-\n  1\n  2\nc: 3\n---',
    { a: 'Draws trees.\nAlso: at night.', b: '1\n2', c: '3' },
    '',
  ],
  ['---\na: "\\u00e9: \\"x\\""\nb: \'it\'\'s\'\nc: ""\nd:\n---', { a: 'é: "x"', b: "it's" }, ''],
])('reads the front matter of %j as %j', (text, header, body) => {
  const markdown = parseSkillMarkdown(text);
  expect(Object.fromEntries(markdown?.frontMatter ?? [])).toEqual(header);
  expect(markdown?.body).toBe(body);
});

test.each([
  '\n---\na: 1\n---',
  '\uFEFF---\na: 1\n---',
  '---\na: 1\n',
  '---\na: "1\n---',
  "---\na: '\n---",
  '---\na: "1" x\n---',
])('%j has no valid front matter', (text) => expect(parseSkillMarkdown(text)).toBeUndefined());

test('a folder with a valid name and a description is a skill; its links and hidden files are ignored', async () => {
  await write(
    'draw/SKILL.md',
    '---\ndescription: Draws.\ncategory: art\nicon: pen\nplatform: True\n---\nDraw!',
  );
  await write('draw/lib/a.js', '');
  await write('draw/.secret', '');
  await symlink(base, join(base, 'draw', 'link'));
  expect(await readSkillFolder(join(base, 'draw'))).toEqual({
    name: 'draw',
    description: 'Draws.',
    icon: 'pen',
    dir: join(base, 'draw'),
    body: 'Draw!',
    files: ['SKILL.md', 'lib/a.js'],
    platform: false,
  });
  await write('none/SKILL.md', '---\nname: none\n---');
  await write('Upper/SKILL.md', '---\ndescription: x\n---');
  for (const name of ['none', 'Upper', 'gone']) {
    expect(await readSkillFolder(join(base, name))).toBeUndefined();
  }
});

test.each(['ko', 'en'] as const)(
  'the message about an invalid skill folder shows how a skill begins: %s',
  async (locale) => {
    const lines = translate(locale, 'error.skillFolderInvalid').match(/(?<=[‘“])[^’”]+/g) ?? [];
    await write('mine/SKILL.md', lines.join('\n'));
    expect(await readSkillFolder(join(base, 'mine'))).toMatchObject({ name: 'my-skill' });
  },
);

test('the agent can load project skills, but a platform skill with the same name wins', async () => {
  vi.resetModules(); // the app's own skills are read only once
  const { setBundledSkillsDir } = await import('./active-skills');
  const { executeSkillLoad } = await import('../tools/skill-load');
  const { installNodeRunnerPlatform: install } = await import('@zolt/runner-core/platform/node');
  install();
  setBundledSkillsDir(join(base, 'app'));
  await write('app/image/SKILL.md', '---\ndescription: The platform draws.\nplatform: true\n---\nPlatform');
  await write('app/ppt/SKILL.md', '---\ndescription: Not active by itself.\n---\n');
  await write('game/.zolt/skills/image/SKILL.md', '---\ndescription: x\n---\nProject');
  await write('game/.zolt/skills/maze/SKILL.md', '---\ndescription: x\n---\nDig.');
  await write('game/.zolt/skills/maze/wall.js', '');

  const root = join(base, 'game');
  const load = async (name: string, folder = root) => {
    const [item] = await executeSkillLoad({ name }, folder);
    return item?.type === 'text' ? item.text : item?.type === 'error' && item.message;
  };
  const dir = join(root, '.zolt/skills/maze');
  expect(await load('maze')).toBe(
    `# Skill: maze\nSKILL_DIR: ${dir}\nFiles:\n- ${dir}/SKILL.md\n- ${dir}/wall.js\n\n---\nDig.`,
  );
  expect(await load('image')).toMatch(/Platform$/);
  expect(await load('ppt')).toBe("Unknown skill 'ppt'. Available: image, maze.");
  expect(await load('ppt', '')).toBe("Unknown skill 'ppt'. Available: image.");
});

test('writing the lock file does not overwrite the target of a link', async () => {
  await write('diary.txt', 'Mine');
  await mkdir(join(base, 'game', '.zolt'), { recursive: true });
  const lock = join(base, 'game', '.zolt', LOCK_FILE);
  for (const path of [lock, `${lock}.tmp`]) await symlink(join(base, 'diary.txt'), path);
  const record = { version: 1, checksum: 'a'.repeat(64), installedAt: '' };
  await setMarketplaceInstallRecordUnlocked(join(base, 'game'), 'maze', record);
  expect(await readFile(join(base, 'diary.txt'), 'utf8')).toBe('Mine');
  expect(await readMarketplaceLock(join(base, 'game'))).toEqual(new Map([['maze', record]]));
});

const MAZE = '---\nname: maze\ndescription: Digs.\n---\n';

function packageOf(text: string) {
  const files = [{ path: 'SKILL.md', contentBase64: Buffer.from(text).toString('base64') }];
  const checksum = marketplacePackageChecksum(files);
  return { name: 'maze', description: 'Digs.', version: 1, checksum, files };
}

test('a package with an unreadable SKILL.md is not installed', async () => {
  const unreadable = packageOf(`\uFEFF${MAZE}`);
  await expect(installMarketplacePackage(base, unreadable)).rejects.toThrow('유효한 스킬 폴더가 아닙니다');
  expect(await readdir(join(base, '.zolt', 'skills'))).toEqual([]);
});

test('installing a skill replaces a damaged one, but not another skill in the same folder', async () => {
  await write('.zolt/skills/maze/SKILL.md', '---\nname: "ma');
  await installMarketplacePackage(base, packageOf(MAZE));
  expect(await readFile(join(base, '.zolt/skills/maze/SKILL.md'), 'utf8')).toBe(MAZE);

  await write('.zolt/skills/maze/SKILL.md', '---\nname: own\ndescription: x\n---\n');
  for (const mode of ['add', 'update'] as const) {
    await expect(installMarketplacePackage(base, packageOf(MAZE), mode)).rejects.toThrow("'own'");
  }
});

test('a skill from a read-only folder can be changed in the project', async () => {
  await write('shared/SKILL.md', MAZE);
  for (const path of ['shared/SKILL.md', 'shared']) await chmod(join(base, path), 0o555);
  await importSkillFromDir(base, join(base, 'shared'), () => {});
  for (const path of ['.zolt/skills/maze/SKILL.md', '.zolt/skills/maze']) {
    expect((await stat(join(base, path))).mode & 0o200).toBe(0o200);
  }
  await chmod(join(base, 'shared'), 0o755);
});

test('a change that can be neither completed nor undone does not block other skills', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const stuck = '.zolt/.skill-marketplace-transactions/stuck';
  const transaction = {
    schemaVersion: 1,
    name: 'other',
    version: 1,
    checksum: 'a'.repeat(64),
    previousRecord: null,
  };
  await write(
    `${stuck}/transaction.json`,
    JSON.stringify({ ...transaction, startedAt: new Date().toISOString() }),
  );
  await write(`${stuck}/backup`, 'a file where a folder should be');
  const replaced = `.own.backup-${randomUUID()}`;
  const lost = `.lost.backup-${randomUUID()}`;
  for (const folder of [replaced, 'own', lost]) await write(`.zolt/skills/${folder}/SKILL.md`, '');
  await write('.zolt/replaced-skills', 'a file here, too');
  await installMarketplacePackage(base, packageOf(MAZE));
  expect(await readdir(join(base, '.zolt/skills'))).toEqual([replaced, 'lost', 'maze', 'own']);
  vi.restoreAllMocks();
});
