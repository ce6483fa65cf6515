import { IPC_CHANNELS } from '@zolt/agent-runtime/protocol';
import { expect, it, vi } from 'vitest';
import { createBridge } from './bridge';

it('has exactly one member for each message that the page may send or receive', () => {
  const used: string[] = [];
  const note = (channel: string) => void used.push(channel);
  const bridge = createBridge({
    invoke: async (channel) => note(channel),
    send: note,
    on(channel) {
      note(channel);
      return () => {};
    },
  });
  for (const member of Object.values(bridge) as ((...args: unknown[]) => unknown)[]) member(() => {});
  const { PREVIEW_PICK_MODE, PREVIEW_PICKED, ...ofThePage } = IPC_CHANNELS;
  expect(used.sort()).toEqual(Object.values(ofThePage).sort());
  const names = Object.values(IPC_CHANNELS);
  expect(names.filter((name, index) => names.indexOf(name) !== index)).toEqual([]);
});

it('passes arguments on unchanged, except for a few that are sent as a record', () => {
  const invoke = vi.fn(async () => undefined);
  const bridge = createBridge({ invoke, send: vi.fn(), on: vi.fn() });
  bridge.notesSave('p1', 'text');
  bridge.switchConversation('conv_1');
  bridge.skillLibInstall('cards', '/p');
  bridge.listWorkspaceDir(null);
  expect(invoke.mock.calls).toEqual([
    ['zolt:notes-save', 'p1', 'text'],
    ['zolt:switch-conversation', { clientId: 'conv_1' }],
    ['zolt:skill-lib-install', { name: 'cards', workspaceKey: '/p' }],
    ['zolt:workspace-list-dir', ''],
  ]);
});
