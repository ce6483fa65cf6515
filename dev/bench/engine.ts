/*
 * Times the agent loop in this process, with scripted models and a tool host that answers at once,
 * so that the figures show the loop's own cost. The first pair of timings compares reading a
 * stream directly with running the same stream through `runAgentLoop`. The second compares a turn
 * on a short history with one on a history 8 times as long. `medians` interleaves each pair, and
 * `checkAim` judges the ratio, which depends less on the machine than milliseconds do.
 */
import type { ConversationMessage } from '@zolt/agent-protocol/conversation';
import { runAgentLoop } from '@zolt/runner-core/agent-loop';
import type { ModelProvider } from '@zolt/runner-core/engine-types';
import { checkAim } from './lib/aim';
import { median } from './lib/median';

const DELTAS = 100_000;
/**
 * With 2, the loop may add at most as much time as the stream takes by itself.
 */
const MAX_RATIO_TO_STREAM = 2;

/**
 * A multiple of 4, so that the history ends with a complete exchange: index 1999 is an answer.
 */
const MESSAGES = 2_000;
const GROWTH = 8;
/** For 8 times as many messages, linear work takes 8 times as long, and quadratic work 64 times. */
const MAX_RATIO_TO_SHORT_TURN = 2 * GROWTH;
const TOOL_CALLS = 20;

const ROUNDS = 15;

/**
 * Nothing keeps the controller, so this signal never aborts.
 */
const { signal } = new AbortController();

/** Streams a long text word by word. */
const talker: ModelProvider = {
  name: 'talker',
  async *streamTurn() {
    for (let delta = 0; delta < DELTAS; delta++) yield { type: 'assistant_text_delta', text: 'word ' };
    yield { type: 'stop', reason: 'end_turn' };
  },
};

const [alone, looped] = await medians(timeOfStream, () => timeOfTurn(talker, 1));
console.log(`A reply of ${DELTAS} text deltas`);
print('stream alone', `${alone.toFixed(1)} ms`);
print('through the loop', `${looped.toFixed(1)} ms`);
checkAim('  loop to stream alone', looped / alone, MAX_RATIO_TO_STREAM);

const [short, long] = await medians(
  () => timeOfTurn(createWorker(), MESSAGES),
  () => timeOfTurn(createWorker(), MESSAGES * GROWTH),
);
console.log(`A turn of ${TOOL_CALLS} tool calls`);
print(`${MESSAGES} messages`, `${short.toFixed(1)} ms`);
print(`${MESSAGES * GROWTH} messages`, `${long.toFixed(1)} ms`);
checkAim('  long to short', long / short, MAX_RATIO_TO_SHORT_TURN);

function print(what: string, figure: string): void {
  console.log(`  ${what.padEnd(24)}${figure}`);
}

/** Creates a model that makes `TOOL_CALLS` tool calls and then ends the turn. */
function createWorker(): ModelProvider {
  // Counts across calls of `streamTurn`, so each turn needs a new worker. A used one would end the
  // next turn without a tool call.
  let calls = 0;
  return {
    name: 'worker',
    async *streamTurn() {
      calls++;
      // Calls 1 to 20 each yield a tool use, and call 21 yields only the stop. That is why the
      // loop gets `TOOL_CALLS + 1` iterations.
      if (calls <= TOOL_CALLS) {
        // The prefix `new_` keeps these ids apart from the `call_` ids of the history.
        yield { type: 'tool_use', toolUseId: `new_${calls}`, name: 'git_diff', input: {} };
      }
      yield { type: 'stop', reason: 'end_turn' };
    },
  };
}

async function timeOfStream(): Promise<number> {
  const start = performance.now();
  for await (const _ of talker.streamTurn({ model: '', systemPrompt: '', messages: [], tools: [] }, signal));
  return performance.now() - start;
}

async function timeOfTurn(provider: ModelProvider, messageCount: number): Promise<number> {
  // Built before the clock starts, because 16,000 messages take time to create.
  const messages = Array.from({ length: messageCount }, (_, index) => messageAt(index));
  const start = performance.now();
  const { stopReason } = await runAgentLoop({
    conversation: { id: 'conv_bench', title: '', createdAt: '', updatedAt: '', messages },
    provider,
    toolHost: { execute: async () => ({ content: [{ type: 'text', text: 'no changes' }], failed: false }) },
    approvalGateway: { requestApproval: async () => ({ approved: true }) },
    systemPrompt: '',
    model: '',
    signal,
    maxIterations: TOOL_CALLS + 1,
    emit: () => {},
  });
  // A turn that stopped early would look fast, so it must not count as a result.
  if (stopReason !== 'end_turn') throw new Error(`The turn ended with ${stopReason}.`);
  return performance.now() - start;
}

/** Returns a message of a repeated exchange: question, tool call, tool result, answer. */
function messageAt(index: number): ConversationMessage {
  // Four messages in a row share an id: indexes 4 to 7 give `call_1`, so the result at 6 belongs
  // to the call at 5.
  const toolUseId = `call_${index >> 2}`;
  switch (index % 4) {
    case 0:
      return { role: 'user', content: [{ type: 'text', text: 'What has changed?' }] };
    case 1:
      return { role: 'assistant', content: [{ type: 'tool_use', toolUseId, name: 'git_diff', input: {} }] };
    case 2:
      return { role: 'tool_result', toolUseId, content: [{ type: 'text', text: 'no changes' }] };
    default:
      return { role: 'assistant', content: [{ type: 'text', text: 'Nothing.' }] };
  }
}

/** Alternates between both tasks, so that a busy moment of the machine affects both. */
async function medians(
  first: () => Promise<number>,
  second: () => Promise<number>,
): Promise<[number, number]> {
  const times: [number[], number[]] = [[], []];
  for (let round = 0; round < ROUNDS; round++) {
    // Waits for the first task before starting the second, so that they never compete with each
    // other.
    times[0].push(await first());
    times[1].push(await second());
  }
  return [median(times[0]), median(times[1])];
}
