import { createMemoryShell } from '@zolt/desktop-shell/memory/memory-shell';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { CHECK_INTERVAL_MS, setupAutoUpdater } from './updater';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function start(resourcesDir: string | null = '/resources') {
  const shell = createMemoryShell({ resourcesDir });
  const tellPage = vi.fn();
  const { applyUpdate } = setupAutoUpdater(shell, tellPage, 'linux');
  return { shell, applyUpdate, told: () => tellPage.mock.calls.map(([, status]) => status) };
}

it('reports the progress of an update, and installs it once it is ready', () => {
  const { shell, applyUpdate, told } = start();
  const { raise, isInstalling } = shell.updater;
  raise({ kind: 'failed', message: 'no network' });
  raise({ kind: 'checking' });
  raise({ kind: 'not-available' });
  raise({ kind: 'progress', percent: 7 });
  raise({ kind: 'available', version: '2.0.0' });
  raise({ kind: 'checking' });
  raise({ kind: 'not-available' });
  raise({ kind: 'progress', percent: 41.6 });
  applyUpdate();
  expect(isInstalling()).toBe(false);
  raise({ kind: 'downloaded', version: '2.0.0' });
  applyUpdate();
  expect(isInstalling()).toBe(true);
  expect(told()).toEqual([
    { kind: 'error', message: 'no network' },
    { kind: 'checking' },
    { kind: 'idle' },
    { kind: 'downloading', percent: 7 },
    { kind: 'downloading', version: '2.0.0', percent: 0 },
    { kind: 'downloading', version: '2.0.0', percent: 42 },
    { kind: 'ready', version: '2.0.0' },
  ]);
});

it('checks for updates soon after the start and then every hour, even after a failed check', async () => {
  vi.spyOn(console, 'warn').mockImplementation(() => {});
  const { shell, told } = start();
  vi.spyOn(shell.updater, 'check').mockRejectedValueOnce(new Error('no feed'));
  await vi.advanceTimersByTimeAsync(5_000);
  expect(told()).toEqual([{ kind: 'error', message: 'no feed' }]);
  await vi.advanceTimersByTimeAsync(2 * CHECK_INTERVAL_MS);
  expect(shell.updater.checkCount()).toBe(2);
});

it('never updates an app that runs from source', async () => {
  const { shell } = start(null);
  await vi.advanceTimersByTimeAsync(CHECK_INTERVAL_MS);
  expect(shell.updater.checkCount()).toBe(0);
});
