import { expect, it } from 'vitest';
import { isAcceptableMcpUrl, parseMcpConfig } from './config';
import { summarizeMcp } from './status';
import { namespacedToolName } from './tool-definition';

it.each([
  ['https://tools.example/mcp', true],
  ['http://localhost:3000', true],
  ['http://127.0.0.1/', true],
  ['http://[::1]:80/', true],
  ['http://192.168.0.2/', false],
  ['http://localhost.example/', false],
  ['file:///etc/passwd', false],
  ['tools', false],
])('accepts the server URL %s: %s', (address, acceptable) => {
  expect(isAcceptableMcpUrl(address)).toBe(acceptable);
});

it('skips invalid servers and headers with a warning', () => {
  const url = 'https://a.example';
  const { config, warnings } = parseMcpConfig({
    servers: {
      'my server': { url },
      ['x'.repeat(49)]: { url },
      list: [],
      far: { url: 'http://far.example' },
      kept: { url, headers: 'k' },
    },
  });
  expect([...config.servers]).toEqual([['kept', { url }]]);
  expect(warnings).toEqual([
    'server "my server" skipped: name must be 1-48 chars of [A-Za-z0-9_-]',
    `server "${'x'.repeat(49)}" skipped: name must be 1-48 chars of [A-Za-z0-9_-]`,
    'server "list" skipped: entry is not an object',
    'server "far" skipped: url must be https, or http on localhost',
    'server "kept": headers ignored (not an object)',
  ]);
  expect(parseMcpConfig({ servers: [] }).warnings).toEqual(['"servers" is not an object']);
  expect(parseMcpConfig({}).warnings).toEqual([]);
});

it('shortens long tool names to distinct ones, and still counts the tools for their server', () => {
  const server = 's'.repeat(48);
  const toolNames = ['a', 'b'].map((end) =>
    namespacedToolName(server, `read_every_file_that_ends_in_${end}`),
  );
  expect(new Set(toolNames).size).toBe(2);
  expect(toolNames.map(({ length }) => length)).toEqual([64, 64]);
  const { servers } = summarizeMcp({ configPath: '', configured: [server], toolNames, warnings: [] });
  expect(servers).toEqual([{ name: server, tools: 2, failed: false }]);
});

it('counts a tool for the configured server with the longest matching name', () => {
  const serversOf = (configured: string[], ...toolNames: string[]) =>
    summarizeMcp({ configPath: '', configured, toolNames, warnings: [] }).servers;
  expect(serversOf(['a'], 'mcp__a__b__c')).toEqual([{ name: 'a', tools: 1, failed: false }]);
  expect(serversOf(['a', 'a__b'], 'mcp__a__b__c')).toEqual([
    { name: 'a', tools: 0, failed: true },
    { name: 'a__b', tools: 1, failed: false },
  ]);
});
