import { beforeEach, expect, test, vi } from 'vitest';
import { buildSandboxPolicy } from './policy';
import type { SandboxRuntime } from './runtime-adapter';

const initialize = vi.fn<SandboxRuntime['initialize']>();
const runtime: SandboxRuntime = {
  initialize,
  wrap: async (command, _config, attribution) => `confined ${command} as ${attribution?.commandId}`,
  annotate() {
    throw new Error('no notes');
  },
  commandEnded() {},
};
const deps = { platform: 'darwin', env: {}, pathExists: () => true, loadRuntime: async () => runtime };
const policyOf = (folder: string) => buildSandboxPolicy({ workspaceRoot: `/no-such-folder/${folder}` });

let acquire: typeof import('./session').acquireSandboxSession;

beforeEach(async () => {
  vi.resetModules(); // the module keeps its sessions and the started runtime
  ({ acquireSandboxSession: acquire } = await import('./session'));
  initialize.mockReset().mockResolvedValue();
});

test('each project has its own session, but the runtime starts only once', async () => {
  const [first, second] = await Promise.all([acquire(policyOf('a'), deps), acquire(policyOf('b'), deps)]);
  expect(first).not.toBe(second);
  expect(await acquire(policyOf('a'), deps)).toBe(first);
  expect(initialize).toHaveBeenCalledOnce();
  expect(first.status).toEqual({ active: true, platform: 'darwin' });
  expect(await first.wrapCommand('ls', { commandId: 'call_1' })).toBe('confined ls as call_1');
  expect(first.annotateFailure('call_1', 'no such file')).toBe('no such file');
});

test('after a failed start, the open projects stay without a sandbox, but the next project tries again', async () => {
  initialize.mockRejectedValueOnce(new Error('no namespaces'));
  const [first, second] = await Promise.all([acquire(policyOf('a'), deps), acquire(policyOf('b'), deps)]);
  for (const { status } of [first, second]) {
    expect(status).toMatchObject({ active: false, reason: 'initialization_failed', detail: 'no namespaces' });
  }
  expect(await first.wrapCommand('ls')).toBe('ls');
  expect((await acquire(policyOf('c'), deps)).status.active).toBe(true);
  expect(await acquire(policyOf('a'), deps)).toBe(first);
});

test('the status says if the runtime cannot be loaded', async () => {
  const loadRuntime = () => Promise.reject('not installed');
  const { status } = await acquire(policyOf('a'), { ...deps, loadRuntime });
  expect(status).toMatchObject({ active: false, reason: 'runtime_unavailable', detail: 'not installed' });
});
