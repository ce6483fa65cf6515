import type { ConversationScopeInfo } from '@zolt/agent-runtime/protocol/chat';
import { expect, test, vi } from 'vitest';
import { createTestPage, install } from '../testing/test-page';

test('uses only the newest answer about the folder, and none from before a sign-out', async () => {
  const answers: ((info: ConversationScopeInfo) => void)[] = [];
  const session = { signedIn: true };
  const page = createTestPage({
    zolt: {
      conversationScopeInfo: () => new Promise((resolve) => answers.push(resolve)),
      getActiveSyncProject: async () => ({
        projectId: 'p',
        slug: 'maze',
        name: 'Maze',
        folderPath: '/p/maze',
      }),
    },
    session,
  });
  const place = install(page, 'place');
  const scope = { freeRoot: '/p/default', kind: 'mission', packId: 'blocks' } as const;
  const moves = [place.follow(), place.follow()];
  answers[1]?.({ ...scope, scope: '/p/maze' });
  await moves[1];
  answers[0]?.({ ...scope, scope: '/p/cat' });
  await moves[0];
  expect([place.folder, place.name, place.packId]).toEqual(['/p/maze', 'Maze', 'blocks']);

  const next = place.follow();
  answers[2]?.({ ...scope, scope: '/p/default', kind: 'free', packId: null });
  await next; // the cloud project is still that of the previous folder
  expect([place.name, place.project, place.packId]).toEqual(['Free studio', undefined, null]);
  await vi.waitFor(() => expect(page.navigation.followAgent).toHaveBeenCalledTimes(1));

  const late = place.follow();
  session.signedIn = false;
  page.tell('signInChanged');
  session.signedIn = true;
  answers[3]?.({ ...scope, scope: '/p/maze' });
  await late;
  expect(place.folder).toBeUndefined();
});
