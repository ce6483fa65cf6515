/*
 * Measures how many events per second get through three layers: a plain request with a JSON
 * parser, the cloud client, and the agent host on top of that client. All three read the same
 * scripted reply from local services, so the differences between the rates show what each layer
 * costs. The service gets its script again before each read. The rates are only printed, not
 * checked against an aim.
 */
import { AgentHost } from '@zolt/agent-runtime/host/agent-host';
import { createZoltCloudClient } from '@zolt/agent-runtime/host/cloud-client';
import { startLocalServices } from '@zolt/local-services/local-services';
import { text } from '@zolt/local-services/model-reply';
import { median } from './lib/median';

const DELTAS = 100_000;
const ROUNDS = 15;

const services = await startLocalServices();
// All events form one `line` step, which the service sends with a single write. This takes hardly any time.
const reply = Array.from({ length: DELTAS }, () => JSON.stringify(text('word '))).join('\n');

const client = createZoltCloudClient({
  baseUrl: services.cloudUrl,
  token: services.token,
  conversationId: 'conv_bench',
  client: { name: 'bench', version: '1' },
});

const request = { model: 'm', systemPrompt: '', tools: [], messages: [] };

/** Each function reads the whole reply and returns its number of events. */
const readers = {
  async 'socket and parser'() {
    const response = await fetch(`${services.cloudUrl}/v2/agent/stream`, {
      method: 'POST',
      headers: { Authorization: `Bearer ${services.token}`, 'Zolt-Protocol-Version': '2' },
      body: JSON.stringify({ ...request, conversationId: 'conv_bench' }),
    });
    // The text ends with a line break. Without `trimEnd`, the last item would be empty and
    // `JSON.parse` would throw.
    const lines = (await response.text()).trimEnd().split('\n');
    return lines.map((line) => JSON.parse(line)).length;
  },
  async 'cloud client'() {
    let events = 0;
    // The events are only counted: the work to be measured is the client's own.
    for await (const _ of client.streamTurn(request, new AbortController().signal)) events++;
    return events;
  },
  async 'agent host'() {
    let events = 0;
    // Each run gets its own host, so that no turn builds on an earlier one.
    const host = new AgentHost({
      ...request,
      provider: client,
      toolHost: { execute: () => Promise.reject(new Error('No tool was offered.')) },
      requestApprovalFromRenderer: async () => ({ approved: false }),
      onLifecycleEvent: () => void events++,
    });
    const { stopReason } = await host.runUserTurn('Tell me a long story.');
    // A turn can end for another reason without throwing, and its rate would then be worthless.
    if (stopReason !== 'end_turn') throw new Error(`The turn ended with ${stopReason}.`);
    return events;
  },
};

const rates = new Map(Object.keys(readers).map((name) => [name, [] as number[]]));
for (let round = 0; round < ROUNDS; round++) {
  // Every round runs all three readers in turn, so that a slow phase of the machine does not hit
  // just one of them.
  for (const [name, read] of Object.entries(readers)) {
    services.script([{ type: 'line', text: reply }]);
    const start = performance.now();
    const events = await read();
    // A whole reply has at least one event besides its deltas, so exactly 100,000 is already too
    // few.
    if (events <= DELTAS) throw new Error(`Only ${events} events came through the ${name}.`);
    // Converts to events per second: 100,001 events in 200 ms give 500,005.
    rates.get(name)?.push((events / (performance.now() - start)) * 1000);
  }
}
await services.close();

console.log(`Events per second, of a reply of ${DELTAS} text deltas`);
for (const [name, values] of rates) {
  console.log(`  ${name.padEnd(20)}${Math.round(median(values)).toLocaleString('en').padStart(10)}`);
}
