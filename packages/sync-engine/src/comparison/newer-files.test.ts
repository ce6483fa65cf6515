import { expect, it, onTestFinished, vi } from 'vitest';
import { hashPieces } from '../project/project-files';
import { startSharedProject } from '../testing/shared-project';

vi.mock('../project/project-files', { spy: true });

it('notices a changed picture of the same size without reading a large video', async () => {
  const cloud = await startSharedProject();
  onTestFinished(() => cloud.close());
  const school = await cloud.openComputer();
  school.write({ 'cat.png': '\0red ', 'cat.mp4': Buffer.alloc(9 * 1024 * 1024) });
  await school.push();
  const home = await cloud.openComputer();
  const hasNewerFiles = () => home.engine.hasNewerFiles(cloud.project.id);
  vi.mocked(hashPieces).mockClear();
  expect(await hasNewerFiles()).toBe(false);
  expect(hashPieces).not.toHaveBeenCalled();
  school.write({ 'cat.png': '\0blue' });
  await school.push();
  expect(await hasNewerFiles()).toBe(true);
  expect(await home.push()).toBe('behind');
  expect(await hasNewerFiles()).toBe(true);
  await home.pull();
  expect(await hasNewerFiles()).toBe(false);
});
