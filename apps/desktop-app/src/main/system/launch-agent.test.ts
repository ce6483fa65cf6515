import { expect, test } from 'vitest';
import { buildLaunchAgentPlist } from './launch-agent';

test('names the program in a list that any path can stand in', () => {
  const plist = buildLaunchAgentPlist(['/Apps/R&D <1>/Zolt', '--daemon-handoff']);
  expect(plist).toContain(
    '<string>/Apps/R&amp;D &lt;1&gt;/Zolt</string>\n      <string>--daemon-handoff</string>',
  );
});
