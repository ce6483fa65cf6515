import { expect, it } from 'vitest';
import { keepHarmlessSettings } from './harmless-git-config';

const ORIGIN = '[remote "origin"]\n\turl = https://a.example/game.git\n';
const MAIN = '[branch "main"]\n\tremote = origin\n\tmerge = refs/heads/main\n';

it('keeps what the student sets for every day, and no way to lose the work of others', () => {
  const daily = [
    '[core]\n\tquotepath = false\n[pull]\n\trebase = true\n\tff = only\n',
    '[push]\n\tdefault = current\n\tautoSetupRemote = true\n\tfollowTags = true\n',
    '[branch "main"]\n\tvscode-merge-base = origin/main\n',
    '[submodule "lib"]\n\tactive = true\n\turl = https://a.example/lib.git\n',
  ].join('');
  const others = '\ttwohead = ours\n\turl = ../lib\n\tupdate = !touch ran\n';
  expect(keepHarmlessSettings(`${daily}${others}[pull]\n${others}`)).toBe(`${daily}[pull]\n`);
});

const STICK = '[branch "main"]\n\tremote = /media/stick\n';

it.each([
  ['after its address', ORIGIN + MAIN, '', true],
  ['before it', MAIN + ORIGIN, '', true],
  ['without one', MAIN, '', false],
  ['beside that of another', ORIGIN.replace('origin', 'Origin') + MAIN, '', false],
  ['beside that of a submodule', ORIGIN.replace('remote', 'submodule') + MAIN, '', false],
  ['whose address a command has removed', MAIN, ORIGIN + MAIN, false],
  ['where the student has it follow a folder', STICK, STICK, true],
])('keeps the lines of a branch %s', (_where, config, before, isKept) => {
  expect(keepHarmlessSettings(config, before)).toBe(isKept ? config : config.replace(MAIN, ''));
});
