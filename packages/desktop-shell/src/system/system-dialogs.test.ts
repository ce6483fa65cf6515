/*
 * Checks the choice of folder picker and how the end of a dialog program is interpreted. Node
 * itself plays the dialog, running a short script that prints, exits or waits. A fake clock
 * decides whether an exit with code 1 came too early to be a user's choice.
 */
import { setTimeout as delay } from 'node:timers/promises';
import { expect, it, vi } from 'vitest';
import { folderPickerProgram, runDialog } from './system-dialogs';

it.each([
  ['darwin', [], 'osascript'],
  ['win32', [], 'powershell'],
  ['linux', ['zenity', 'kdialog'], 'zenity'],
  ['linux', ['kdialog'], 'kdialog'],
  ['linux', [], undefined],
] as const)('on %s with %j installed, the folder picker is %s', (platform, installed, program) => {
  const isInstalled = (name: string) => (installed as readonly string[]).includes(name);
  const found = folderPickerProgram({ title: '"; rm -rf ~' }, platform, isInstalled);
  expect(found?.program).toBe(program);
  // The title must be a separate value: as part of a script, it could run commands.
  const values = [...(found?.args ?? []), ...Object.values(found?.env ?? {})];
  // The title arrives once, in the environment on Windows and in the arguments elsewhere.
  if (found) expect(values.filter((value) => value.includes('rm -rf'))).toHaveLength(1);
});

it('returns null for a dismissed dialog, and rejects if it could not be shown', async () => {
  const run = (script: string, signal?: AbortSignal) =>
    runDialog({ program: process.execPath, args: ['-e', script] }, signal);
  expect(await run('console.log("/home/과제")')).toBe('/home/과제');
  // With the clock stopped, 0 ms pass, which is not above the 300 ms limit, so code 1 rejects.
  const clock = vi.spyOn(Date, 'now').mockReturnValue(0);
  await expect(run('process.exit(1)')).rejects.toThrow();
  // The start reads 0 and the exit reads 1000, so the same code now means a dismissal.
  clock.mockReturnValueOnce(0).mockReturnValue(1_000);
  expect(await run('process.exit(1)')).toBe(null);
  clock.mockRestore();
  const controller = new AbortController();
  const waiting = run('setTimeout(() => {}, 60_000)', controller.signal);
  await delay(50);
  controller.abort();
  expect(await waiting).toBe(null);
});
