import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { validateContentBundle } from '@zolt/agent-protocol/course/content-bundle';
import { describe, expect, test } from 'vitest';
import { missionsOf } from './form/pack';
import { MISSION_SUMMARIES, PACK_UNITS } from './hub-content';
import { PACKS } from './packs';
import * as projects from './projects';
import { failingChecks } from './testing/failing-checks';

const LANGUAGES = ['ko', 'en'] as const;
const { PROJECT_PACKS, ...tables } = projects;
const packFolder = (id: string) => join(import.meta.dirname, 'packs', id);

test('is valid as a delivered curriculum', () => {
  const lessons = PACKS.flatMap(({ id }) => {
    const folder = join(packFolder(id), 'lessons');
    return existsSync(folder) ? readdirSync(folder) : [];
  });
  const problems = validateContentBundle({
    bundleVersion: 1,
    revision: 'built-in',
    minAppVersion: '0.0.0',
    packs: PROJECT_PACKS,
    assets: lessons.map((name) => ({
      path: `lessons/${name}/index.html`,
      sha256: '0'.repeat(64),
      bytes: 1,
    })),
    tables: { ...tables, PACK_UNITS, MISSION_SUMMARIES },
  });
  expect(problems).toEqual([]);
});

describe.each(PACKS)('$id', (pack) => {
  const missions = missionsOf(pack);

  test('has the exact message to send in the brief, in the first chip and in the advice of a check', () => {
    for (const { id, starter, brief, prompt, checks } of missions) {
      if (!starter) continue;
      for (const language of LANGUAGES) {
        expect(brief?.[language], id).toContain(`> **${starter[language]}**`);
        expect(prompt?.chips[0]?.[language], id).toBe(starter[language]);
        const advice = checks.map(({ whenFailed }) => whenFailed?.[language]).join();
        expect(advice, id).toContain(`“${starter[language]}”`);
      }
    }
  });

  test('has every text in both languages', () => {
    const oneLanguage = JSON.stringify(pack, (_key, value) =>
      value && typeof value === 'object' && ('ko' in value || 'en' in value) && !(value.ko && value.en)
        ? 'MISSING'
        : value,
    );
    expect(oneLanguage).not.toContain('MISSING');
  });

  test('has no Markdown in texts that are shown as plain text', () => {
    const plain = missions.flatMap(({ title, summary, answer, prompt, checks }) => [
      ...[title, summary, answer?.label, answer?.placeholder, prompt?.placeholder, ...(prompt?.chips ?? [])],
      ...checks.flatMap(({ name, whenFailed }) => [name, whenFailed]),
    ]);
    expect(plain.filter((label) => /[`*]/.test(`${label?.ko}${label?.en}`))).toEqual([]);
  });

  test('has the same texts for checks that share an id', () => {
    for (const { id, name, whenFailed } of missions.flatMap(({ checks }) => checks)) {
      expect([id, name, whenFailed]).toEqual([
        id,
        projects.VALIDATOR_LABELS[id],
        projects.VALIDATOR_WHEN_FAILED[id],
      ]);
    }
  });

  test('fails every file check on the fresh starter', () => {
    const starter = join(packFolder(pack.id), 'starter');
    const files = Object.fromEntries(
      readdirSync(starter, { recursive: true, withFileTypes: true })
        .filter((entry) => entry.isFile())
        .map(({ parentPath, name }) => join(parentPath, name))
        .map((path) => [relative(starter, path), readFileSync(path, 'utf8')]),
    );
    for (const mission of missions) {
      const onDisk = mission.checks.filter(({ type }) => type === 'artifact_exists' || type === 'file_state');
      expect(failingChecks(mission, files), mission.id).toEqual(onDisk.map(({ id }) => id));
    }
  });
});
