import type { ContentBundle } from '@zolt/agent-protocol/course/content-bundle';
import { PROJECT_PACKS, VALIDATOR_LABELS } from '@zolt/curriculum/projects';
import { startLocalServices } from '@zolt/local-services/local-services';
import { afterEach, expect, test } from 'vitest';
import { waitForProjectFolder } from './chat';
import { launchApp, type RunningApp } from './launch';

let app: RunningApp;
afterEach(() => app.stop());

const ask = <T>(call: string) => app.page.evaluate<T>(`zolt.${call}`);

test('a curriculum downloaded during one run is used from the next start on, with its starter files', async () => {
  const services = await startLocalServices();
  const [pack] = PROJECT_PACKS.map(({ missions, ...rest }) => ({
    ...rest,
    id: 'new-pack',
    templateId: 'new-pack',
    missions: missions.slice(0, 1),
  }));
  services.deliverContent(
    {
      bundleVersion: 1,
      revision: 'autumn',
      minAppVersion: '0.0.1',
      packs: pack ? [pack] : [],
      tables: { VALIDATOR_LABELS },
    },
    { 'templates/new-pack/start.md': 'Begin here.' },
  );
  app = await launchApp({ services });
  await expect.poll(app.output).toContain('autumn');
  await app.quit();

  app = await launchApp({ after: app });
  await waitForProjectFolder(app.page);
  expect(await ask<ContentBundle>('learningContentBundle()')).toMatchObject({ packs: [{ id: 'new-pack' }] });
  await ask(`createSyncProject({ name: 'New', slug: 'new' })`);
  expect(await ask(`learningProvisionTemplate('new-pack')`)).toEqual({
    status: 'provisioned',
    files: ['start.md'],
  });
});
