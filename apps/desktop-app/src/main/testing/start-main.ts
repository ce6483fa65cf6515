import { mkdtemp, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { type AnswerOf, type EventKey, IPC_CHANNELS, type RequestKey } from '@zolt/agent-runtime/protocol';
import { createMemoryShell, type MemoryShellOptions } from '@zolt/desktop-shell/memory/memory-shell';
import { type LocalServices, startLocalServices } from '@zolt/local-services/local-services';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { vi } from 'vitest';
import { readConfig } from '../config';
import { startApp } from '../startup';

/** A simulated computer on which the main process can be started repeatedly. */
export interface TestComputer {
  /** The project folder. */
  folder: string;
  services: LocalServices;
  /** Starts the main process in a desktop without a screen; its page has not loaded yet. */
  start(options?: StartOptions): Promise<RunningMain>;
  close(): Promise<void>;
}

interface StartOptions extends MemoryShellOptions {
  token?: string;
  env?: Record<string, string>;
}

export type RunningMain = Awaited<ReturnType<typeof startMain>>;

/** With `given`, two computers can share the same services. */
export async function createTestComputer(given?: LocalServices): Promise<TestComputer> {
  installNodeRunnerPlatform();
  const folder = await mkdtemp(join(tmpdir(), 'zolt-main-'));
  await writeFile(join(folder, 'window-bridge.js'), '');
  const services = given ?? (await startLocalServices());
  return {
    folder,
    services,
    start(options) {
      vi.stubEnv('HOME', folder); // the home folder contains the projects
      vi.stubEnv('USERPROFILE', folder);
      return startMain(folder, services, options);
    },
    async close() {
      vi.unstubAllEnvs();
      if (!given) await services.close();
      await rm(folder, { recursive: true, maxRetries: 10 }); // the app may still be writing
    },
  };
}

async function startMain(
  folder: string,
  services: LocalServices,
  { token = services.token, env: given, ...desktop }: StartOptions = {},
) {
  const shell = createMemoryShell({ userDataDir: join(folder, 'data'), appDir: folder, ...desktop });
  const env = {
    ZOLT_CLOUD_URL: services.cloudUrl,
    ZOLT_WEB_URL: services.webUrl,
    ZOLT_SIGN_IN_URL: services.signInUrl,
    ZOLT_TOKEN: token,
    ZOLT_OFFICE_PORT: '0',
    ZOLT_WORKSPACE_ROOT: folder,
    ...given,
  };
  await startApp(shell, readConfig(env));
  const window = shell.windows.current();
  if (!window) throw new Error('no window is open');
  return {
    shell,
    window,
    ask: <Key extends RequestKey>(key: Key, ...args: unknown[]) =>
      window.invoke(IPC_CHANNELS[key], ...args) as Promise<NonNullable<AnswerOf<Key>>>,
    events: (key: EventKey) =>
      window.received.filter(({ channel }) => channel === IPC_CHANNELS[key]).map(({ payload }) => payload),
  };
}
