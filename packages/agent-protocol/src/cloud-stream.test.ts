/*
 * Runs a table of values through `isCloudV2StreamEvent`; since `toBe` compares strictly, the guard
 * must return a real boolean, not just something truthy.
 */
import { expect, it } from 'vitest';
import { isCloudV2StreamEvent } from './cloud-stream';

// A null `input` passes but an absent one fails. Token counts work the other way round: absent
// passes, null fails.
it.each([
  [true, { type: 'assistant_text_delta', text: '' }],
  [true, { type: 'heartbeat', extra: 1 }],
  [true, { type: 'tool_use', toolUseId: 't', name: 'n', input: null }],
  [true, { type: 'usage' }],
  [true, { type: 'stop', reason: 'end_turn', endTurn: false }],
  [false, { type: 'tool_use', toolUseId: 't', name: 'n' }],
  [false, { type: 'usage', inputTokens: null }],
  [false, { type: 'usage', inputTokens: '12' }],
  [false, { type: 'stop', reason: 'cancelled' }],
  [false, { type: 'stop' }],
  [false, { type: 'web_search', status: 'running' }],
  [false, { type: 'web_search', status: 'started', query: null }],
  [false, { type: 'answer', text: 'x' }],
  [false, [{ type: 'heartbeat' }]],
  [false, 'heartbeat'],
  [false, null],
])('returns %s for the event %j', (valid, value) => {
  expect(isCloudV2StreamEvent(value)).toBe(valid);
});
