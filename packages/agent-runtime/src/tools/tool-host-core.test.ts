import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import { expect, it } from 'vitest';
import { createToolHostCore } from './tool-host-core';
import type { ToolRegistration } from './types';

function tool(name: string, execute: () => ToolContentItem[]): ToolRegistration {
  return {
    definition: {
      name,
      description: '',
      approvalPolicy: 'auto',
      sideEffect: 'none',
      inputSchema: {
        type: 'object',
        properties: { path: { type: 'string' } },
        additionalProperties: false,
      },
    },
    execute: async () => execute(),
  };
}

const text = { type: 'text', text: 'done' } as const;
const error = { type: 'error', message: 'half of it failed' } as const;

const host = createToolHostCore([
  tool('read', () => [text]),
  tool('mixed', () => [text, error]),
  tool('broken', () => {
    throw new Error('no disk');
  }),
  tool('read', () => [error]),
]);

const call = (name: string, input: unknown = {}) =>
  host.execute({ toolUseId: 'call_1', name, input }, new AbortController().signal);

it('lists and runs only the first tool of each name', async () => {
  expect(host.catalog.map(({ name }) => name)).toEqual(['read', 'mixed', 'broken']);
  expect(await call('read', { path: 'a' })).toEqual({ content: [text], failed: false });
});

it('keeps every item of a result that contains an error, and marks the call as failed', async () => {
  expect(await call('mixed')).toEqual({ content: [text, error], failed: true });
});

it.each([
  ['write', {}, "Tool 'write' is not available in this build. Pick from: read, mixed, broken."],
  ['read', { file: 'a' }, /^Invalid input for read: \$\.file: /],
  ['broken', {}, "Tool 'broken' crashed: no disk"],
])('returns an error for a call of %s with %j', async (name, input, message) => {
  const { content, failed } = await call(name, input);
  expect(failed).toBe(true);
  expect(content).toEqual([
    { type: 'error', message: message instanceof RegExp ? expect.stringMatching(message) : message },
  ]);
});
