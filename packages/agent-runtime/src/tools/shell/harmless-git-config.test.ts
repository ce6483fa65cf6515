import { expect, it } from 'vitest';
import { keepHarmlessSettings } from './harmless-git-config';

const ORIGIN = '[remote "origin"]\n\turl = https://a.example/game.git\n';
const MAIN = '[branch "main"]\n\tremote = origin\n\tmerge = refs/heads/main\n';

it('keeps everyday settings, but none that could run a program or discard the work of others in a merge', () => {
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
  ['the URL comes first', ORIGIN + MAIN, '', true],
  ['the URL comes last', MAIN + ORIGIN, '', true],
  ['no URL', MAIN, '', false],
  ['only another remote has a URL', ORIGIN.replace('origin', 'Origin') + MAIN, '', false],
  ['only a submodule has a URL', ORIGIN.replace('remote', 'submodule') + MAIN, '', false],
  ['a command has removed the URL', MAIN, ORIGIN + MAIN, false],
  ['not needed if the branch followed a folder before', STICK, STICK, true],
])('keeps a branch only if its remote has a URL: %s', (_where, config, before, isKept) => {
  expect(keepHarmlessSettings(config, before)).toBe(isKept ? config : config.replace(MAIN, ''));
});
