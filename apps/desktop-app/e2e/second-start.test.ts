import { join } from 'node:path';
import { chromium } from 'playwright';
import { expect, it, vi } from 'vitest';
import { launchApp, readPort } from './launch';

it('lets the student kill an instance of the app that hangs, and starts in its place', async () => {
  const first = await launchApp();
  process.kill(first.pid, 'SIGSTOP');
  const starting = launchApp({ after: first, env: { LANG: 'en_US.UTF-8' } });

  const portFile = join(first.home, 'app-data/browser-beside/DevToolsActivePort');
  const port = await vi.waitFor(() => readPort(portFile));
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
  const question = browser.contexts()[0]?.pages()[0];
  await question?.getByRole('button', { name: /Quit Zolt|끝내고/ }).click();

  const second = await starting;
  expect(() => process.kill(first.pid, 0)).toThrow('ESRCH');
  await second.stop();
});
