import fs from 'node:fs';
import promises from 'node:fs/promises';
import { syncBuiltinESMExports } from 'node:module';
import { join } from 'node:path';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { setBundledSkillsDir } from '../active-skills';
import { removeProjectSkill } from '../local-change';
import { installMarketplacePackage } from '../marketplace/install';
import { importSkillFromDir, installBundledSkill } from '../skill-library';

export interface KilledChange {
  change: 'add' | 'update' | 'copy' | 'import' | 'remove';
  root: string;
  /** A package for "add" and "update", a folder for "copy" and "import". */
  source: unknown;
  /** The thread ends in the middle of this step. Steps are counted from 1. */
  endsAt: number;
}

/** Changes a skill of a project, and ends the thread at one of the steps that change the disk. */
export async function changeSkillUntilKilled({
  change,
  root,
  source,
  endsAt,
}: KilledChange): Promise<unknown> {
  installNodeRunnerPlatform();
  endAtStep(endsAt);
  const assertActive = () => {};
  switch (change) {
    case 'add':
    case 'update':
      return installMarketplacePackage(root, source, change, assertActive);
    case 'copy':
      setBundledSkillsDir(String(source));
      return installBundledSkill(root, 'maze', assertActive);
    case 'import':
      return importSkillFromDir(root, String(source), assertActive);
    case 'remove':
      return removeProjectSkill(root, 'maze', assertActive);
  }
}

function endAtStep(endsAt: number): void {
  let steps = 0;
  const count = (target: object, name: string, doHalf?: (...args: string[]) => void) => {
    const functions = target as Record<string, (...args: string[]) => unknown>;
    const original = functions[name];
    functions[name] = (...args) => {
      steps++;
      if (steps === endsAt) {
        doHalf?.(...args);
        process.exit();
      }
      return original?.(...args);
    };
  };
  const { copyFileSync, mkdirSync, unlinkSync, writeFileSync } = fs;
  count(promises, 'mkdir');
  count(promises, 'rename');
  count(promises, 'writeFile', (path) => writeFileSync(path, 'half'));
  count(promises, 'cp', (from = '', to = '') => {
    mkdirSync(to);
    copyFileSync(join(from, 'SKILL.md'), join(to, 'SKILL.md'));
  });
  count(promises, 'rm', (path = '') => {
    if (fs.existsSync(join(path, 'SKILL.md'))) unlinkSync(join(path, 'SKILL.md'));
  });
  count(fs, 'writeFileSync', (path) => writeFileSync(path, 'half'));
  count(fs, 'renameSync');
  syncBuiltinESMExports();
}
