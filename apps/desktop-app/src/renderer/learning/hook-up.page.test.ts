import type { ActiveMissionView } from '@zolt/agent-runtime/protocol/learning';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { testBundle, testMission, testPack } from '../testing/test-course';
import { createTestPage, install } from '../testing/test-page';
import { applyContentBundle } from './pack-catalogue';

/** Tests have no `learning.css`. This fires the given event as soon as the page adds the stylesheet's link. */
const mockStylesheet = (type: 'load' | 'error') =>
  vi.spyOn(document.head, 'append').mockImplementation((link) => {
    (link as HTMLLinkElement).dispatchEvent(new Event(type));
  });
beforeEach(() => void mockStylesheet('load'));
afterEach(() => {
  vi.restoreAllMocks();
  applyContentBundle(null);
});

function start() {
  const label = (text: string) => ({ ko: text, en: text });
  const running = {
    spec: testMission('a-1'),
    missionRunId: 'run-1',
    conversationId: null,
  } as ActiveMissionView;
  const session = { signedIn: true, signal: new AbortController().signal };
  const page = createTestPage({
    session,
    zolt: {
      learningGetActive: async () => running,
      learningContentBundle: async () =>
        testBundle([testPack('a', 1)], {
          MISSION_STARTERS: { 'a-1': label('Make it jump') },
          MISSION_PROMPTS: { 'a-1': { placeholder: label('What next?'), chips: [label('Higher')] } },
        }),
    },
  });
  install(page, 'screen');
  install(page, 'composer');
  install(page, 'learning');
  page.tell('signInChanged');
  return { page, el: page.el, session };
}

test('a running mission offers its first message, its suggestions in the composer, and a stop button', async () => {
  const { page, el } = start();
  await vi.waitFor(() => expect(el.lobbyBody.querySelector('.hub')).not.toBeNull());
  await vi.waitFor(() => expect(page.learning.isMissionShown).toBe(true));
  expect([el.missionStarter.textContent, el.missionBlock.hidden, el.defaultBlock.hidden]).toEqual([
    'Make it jump',
    false,
    true,
  ]);
  expect([el.input.placeholder, el.promptChips.textContent]).toEqual(['What next?', 'Higher']);

  page.tell('turnStarted');
  expect(el.learningNowCard.querySelector('.now-body')).toBeNull();
  el.headerStopMission.click();
  el.headerStopMission.click();
  expect(el.learningNowCard.querySelector('.stop-confirm')).not.toBeNull();
});

test('shows the chat if the course cannot be loaded', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  mockStylesheet('error');
  const { el } = start();
  expect(el.chatScreen.hidden).toBe(true);
  await vi.waitFor(() => expect(el.chatScreen.hidden).toBe(false));
  expect(console.error).toHaveBeenCalledWith('[learning] view failed to load', expect.any(Error));
});
