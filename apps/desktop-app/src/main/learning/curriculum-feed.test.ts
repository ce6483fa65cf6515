import { mkdirSync, mkdtempSync, renameSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import {
  ensureStaticPreview,
  setLessonsRoot,
  stopStaticPreview,
} from '@zolt/agent-runtime/preview/static-preview';
import { createMemoryShell } from '@zolt/desktop-shell/memory/memory-shell';
import { type LocalServices, startLocalServices } from '@zolt/local-services/local-services';
import { installNodeRunnerPlatform } from '@zolt/runner-core/platform/node';
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { sampleMission } from '../testing/sample-mission';
import { followCurriculumFeed } from './curriculum-feed';
import { readDeliveredCurriculum } from './delivered-curriculum';

let folder: string;
let services: LocalServices;
beforeEach(async () => {
  installNodeRunnerPlatform();
  folder = mkdtempSync(join(tmpdir(), 'zolt-feed-'));
  services = await startLocalServices();
});
afterEach(async () => {
  vi.useRealTimers();
  setLessonsRoot(null);
  await stopStaticPreview();
  await services.close();
  rmSync(folder, { recursive: true });
});

const text = { ko: '글', en: 'Text' };
const pack = { title: text, tagline: text, learns: text, estimatedMinutes: 10, missions: [sampleMission] };

/** Starts the app and skips the delay before it looks for a new curriculum. */
async function startApp() {
  const { app } = createMemoryShell({ userDataDir: join(folder, 'data'), appDir: folder });
  const log = vi.spyOn(console, 'log');
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  followCurriculumFeed(app, services.cloudUrl);
  const curriculum = readDeliveredCurriculum(app);
  vi.advanceTimersByTime(5_000);
  vi.useRealTimers();
  return { app, curriculum, log };
}

it('uses a downloaded curriculum from the next start on, unless one of its packs has no starter', async () => {
  const deliver = (revision: string, templateId: string) =>
    services.deliverContent(
      {
        bundleVersion: 1,
        revision,
        minAppVersion: '0.1',
        packs: [{ ...pack, id: 'cats', templateId }],
        tables: { VALIDATOR_LABELS: { 'has-page': text } },
      },
      { 'templates/cats/index.html': 'Cats', 'lessons/one/index.html': 'Lesson' },
    );
  const isInstalled = async (revision: string) => {
    const { app, curriculum, log } = await startApp();
    await vi.waitFor(() =>
      expect(log).toHaveBeenCalledWith(expect.stringContaining(`${revision} 를 받았습니다`)),
    );
    return { app, curriculum };
  };
  const readLesson = async () => {
    const preview = await ensureStaticPreview(folder);
    return (await fetch(`${preview?.url}__zolt/lessons/one/`)).text();
  };

  deliver('r1', 'cats');
  const { app, curriculum } = await isInstalled('r1');
  expect([curriculum, await readLesson()]).toEqual([null, 'Not Found']);
  expect(readDeliveredCurriculum(app)).toMatchObject({ revision: 'r1' }); // as after a reload of the page
  expect(await readLesson()).toBe('Lesson');
  const channel = join(app.userDataDir, 'content-channel');
  renameSync(channel, join(folder, 'ready'));
  mkdirSync(channel);
  renameSync(join(folder, 'ready'), join(channel, 'ready')); // as if the app had quit before the last step
  deliver('r2', 'dogs');
  expect(await isInstalled('r2')).toMatchObject({ curriculum: { revision: 'r1' } });
  expect(await readLesson()).toBe('Lesson');
  expect((await startApp()).curriculum).toBeNull();
});
