import { failureError } from '@zolt/agent-protocol/failures';
import type { PackFolderStatus } from '@zolt/agent-runtime/protocol/learning';
import { expect, test, vi } from 'vitest';
import type { Page } from '../page';
import { createTestPage } from '../testing/test-page';
import { createCourseLinks } from './course-links';

/** The star in `game*` marks the cloud project that belongs to the pack. */
test.each<[PackFolderStatus, string[] | 'offline', string, string[]]>([
  [{ status: 'none' }, ['game*'], 'moved', ['game']],
  [{ status: 'none' }, ['game-10', 'game-2*', 'game', 'game-maker'], 'moved', ['game', 'game-2']],
  [{ status: 'none' }, ['game'], 'none', ['game']],
  [{ status: 'none' }, ['cats'], 'none', []],
  [{ status: 'none' }, 'offline', 'failed', []],
  [{ status: 'none', lostFolder: 'game-2' }, ['game', 'game-2*'], 'restored', ['game-2']],
  [{ status: 'none', lostFolder: 'game-2' }, ['game'], 'lost', []],
])(
  'entering a pack whose local folder is %j, with the cloud projects %j, ends as %s',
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

test('entering a pack folder fetches newer work from the cloud, and succeeds even if that fails', async () => {
  const page = createTestPage();
  vi.mocked(page.zolt.learningFindPackFolder).mockResolvedValue({ status: 'here' });
  vi.mocked(page.zolt.takeNewerSyncWork).mockRejectedValue(failureError('not_signed_in', 'projectsLoading'));
  expect(await createCourseLinks(page).enterPackFolder?.('game')).toBe('here');
  expect(page.zolt.takeNewerSyncWork).toHaveBeenCalledOnce();
});

test('whyNotMoved returns why the last move failed, not an earlier one', async () => {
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
