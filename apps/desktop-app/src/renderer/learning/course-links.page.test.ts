import { failureError } from '@zolt/agent-protocol/failures';
import type { PackFolderStatus } from '@zolt/agent-runtime/protocol/learning';
import { expect, test, vi } from 'vitest';
import type { Page } from '../page';
import { createTestPage } from '../testing/test-page';
import { createCourseLinks } from './course-links';

/** The pack's own project has a star; others are the student's. */
test.each<[PackFolderStatus, string[] | 'offline', string, string[]]>([
  [{ status: 'none' }, ['game*'], 'moved', ['game']],
  [{ status: 'none' }, ['game-10', 'game-2*', 'game', 'game-maker'], 'moved', ['game', 'game-2']],
  [{ status: 'none' }, ['game'], 'none', ['game']],
  [{ status: 'none' }, ['cats'], 'none', []],
  [{ status: 'none' }, 'offline', 'failed', []],
  [{ status: 'none', lostFolder: 'game-2' }, ['game', 'game-2*'], 'restored', ['game-2']],
  [{ status: 'none', lostFolder: 'game-2' }, ['game'], 'lost', []],
])(
  'a pack whose folder is %j goes on in its cloud project, of %j: %s',
  async (found, slugs, move, opened) => {
    let here = '';
    const switchRemoteProject = vi.fn(async ({ slug }: { slug: string }) => {
      here = slug;
      return true;
    });
    const page = {
      zolt: {
        learningFindPackFolder: async () => (slugs.includes(`${here}*`) ? { status: 'here' } : found),
        async listRemoteSyncProjects() {
          if (slugs === 'offline') throw new Error('network_unreachable');
          return slugs.map((name) => ({ id: name, slug: name.replace('*', ''), name }));
        },
        takeNewerSyncWork: async () => {},
      },
      projectMoves: { switchRemoteProject },
      newProject: {},
      stage: {},
      t: () => '',
    };
    const { enterPackFolder } = createCourseLinks(page as unknown as Page);
    expect(await enterPackFolder?.('game')).toBe(move);
    expect(switchRemoteProject.mock.calls.map(([{ slug }]) => slug)).toEqual(opened);
  },
);

test('a mission goes on from the newest work, and without the cloud from what is here', async () => {
  const page = createTestPage();
  vi.mocked(page.zolt.learningFindPackFolder).mockResolvedValue({ status: 'here' });
  vi.mocked(page.zolt.takeNewerSyncWork).mockRejectedValue(failureError('not_signed_in', 'projectsLoading'));
  expect(await createCourseLinks(page).enterPackFolder?.('game')).toBe('here');
  expect(page.zolt.takeNewerSyncWork).toHaveBeenCalledOnce();
});

test('a pack that cannot begin says why, and only as long as that is so', async () => {
  const page = createTestPage({ navigation: { failure: 'The disk is full' } });
  const { enterPackFolder, startFreshProject, whyNotMoved } = createCourseLinks(page);
  const { zolt } = page;
  vi.mocked(page.newProject.openFreshProject).mockResolvedValue(false);
  expect(await startFreshProject?.('Game', 'game', 'game')).toBe(false);
  expect(whyNotMoved?.()).toBe('The disk is full');
  vi.mocked(zolt.learningFindPackFolder).mockRejectedValueOnce(
    failureError('network_unreachable', 'unreachable'),
  );
  expect(await enterPackFolder?.('game')).toBe('failed');
  expect(whyNotMoved?.()).toContain("Can't reach Zolt");
  vi.mocked(zolt.learningFindPackFolder).mockResolvedValueOnce({ status: 'unknown' });
  await enterPackFolder?.('game');
  expect(whyNotMoved?.()).toBeUndefined();
});
