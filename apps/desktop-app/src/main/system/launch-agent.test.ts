import { expect, test } from 'vitest';
import { buildLaunchAgentPlist } from './launch-agent';

test('escapes the program’s path in the launch agent’s file', () => {
  const plist = buildLaunchAgentPlist(['/Apps/R&D <1>/Zolt', '--daemon-handoff']);
  expect(plist).toContain(
    '<string>/Apps/R&amp;D &lt;1&gt;/Zolt</string>\n      <string>--daemon-handoff</string>',
  );
});
