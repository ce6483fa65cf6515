/*
 * Runs the Linux login item against a temporary config folder, which the environment must name
 * before the item is created, because the file's path is fixed at creation.
 */
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, expect, it, vi } from 'vitest';
import { createLoginItem } from './login-item';

const folder = mkdtempSync(join(tmpdir(), 'login-'));
vi.stubEnv('XDG_CONFIG_HOME', folder);
afterAll(() => {
  vi.unstubAllEnvs();
  rmSync(folder, { recursive: true });
});

it('writes an autostart entry with escaped arguments, and notices if the system disables it', () => {
  const command = ['/usr/bin/node', '/home/a b/100% "$HOME"/main.js'];
  const item = createLoginItem({ appName: 'Test', command, platform: 'linux' });
  expect(item.isOn()).toBe(false);
  item.set(true, ['--quiet']);
  expect(item.isOn()).toBe(true);

  const file = join(folder, 'autostart/test.desktop');
  const entry = readFileSync(file, 'utf8');
  // The quote in `"$HOME"` becomes `\"` and then `\\"`, since its backslash is doubled in the
  // second pass.
  expect(entry).toContain(String.raw`Exec="/usr/bin/node" "/home/a b/100%% \\"\\$HOME\\"/main.js" "--quiet"`);
  writeFileSync(file, `${entry}Hidden=true\n`);
  expect(item.isOn()).toBe(false);
  item.set(false, []);
  // Removing an entry that is already gone counts as success.
  item.set(false, []);
  expect(item.isOn()).toBe(false);
});
