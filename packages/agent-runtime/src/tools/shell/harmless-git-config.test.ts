import { expect, it } from 'vitest';
import { keepHarmlessSettings } from './harmless-git-config';

it('keeps what the student sets for every day, and no way to lose the work of others', () => {
  const daily = [
    '[core]\n\tquotepath = false\n[pull]\n\trebase = true\n\tff = only\n',
    '[push]\n\tdefault = current\n\tautoSetupRemote = true\n\tfollowTags = true\n',
    '[submodule "lib"]\n\tactive = true\n\turl = https://a.example/lib.git\n',
  ].join('');
  const others = '\ttwohead = ours\n\turl = ../lib\n\tupdate = !touch ran\n';
  expect(keepHarmlessSettings(`${daily}${others}[pull]\n${others}`)).toBe(`${daily}[pull]\n`);
});
