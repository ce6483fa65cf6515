import {
  callTools,
  createRecordingToolHost,
  createScriptedProvider,
  type ScriptStep,
  sayAndStop,
} from '@zolt/runner-core/testing/scripted-provider';
import { expect, it } from 'vitest';
import { initProjectPorts, setProjectPorts } from '../preview/project-ports';
import { createDesktopToolHost } from './desktop-tool-host';
import { type AgentLaunchRequest, runDesktopSubAgent, type SubAgentDeps } from './sub-agent';

const { catalog } = createDesktopToolHost({
  workspaceRoot: '/project',
  agentLauncher: () => Promise.reject(new Error('unused')),
  askChoice: () => Promise.reject(new Error('unused')),
});

async function launch(
  subagent_type: AgentLaunchRequest['subagent_type'],
  replies: ScriptStep[][],
  deps: Partial<SubAgentDeps> = {},
) {
  const provider = createScriptedProvider(...replies);
  const toolHost = { ...createRecordingToolHost(), catalog };
  const { signal } = new AbortController();
  const result = await runDesktopSubAgent(
    { description: 'Look', prompt: 'Find the title.', subagent_type, toolUseId: 't', signal },
    {
      workspaceRoot: '/project',
      provider,
      toolHost,
      approvalGateway: { requestApproval: async () => ({ approved: true }) },
      model: 'cheap',
      ...deps,
    },
  );
  return { result, toolHost, requests: provider.requests };
}

it('gives an explore helper only read-only tools, and its own conversation', async () => {
  const { result, requests } = await launch('explore', [sayAndStop(' It is "Home". ')], {
    reasoningEffort: 'low',
  });
  expect(result).toEqual({ text: 'It is "Home".', failed: false, stopReason: 'end_turn' });
  expect(requests[0]).toMatchObject({
    model: 'cheap',
    reasoningEffort: 'low',
    messages: [{ role: 'user', content: [{ type: 'text', text: 'Find the title.' }] }],
  });
  expect(requests[0]?.tools.map(({ name }) => name).join(' ')).toBe(
    'workspace_list_files workspace_search workspace_glob workspace_read_file git_diff',
  );
});

it('a general helper cannot ask questions or start other helpers, and returns its last text', async () => {
  const portsOf = () => ({ files: 25_000, dev: 25_001, data: 15_000 });
  setProjectPorts({ ...initProjectPorts(''), portsOf });
  const { result, toolHost, requests } = await launch('general', [
    [{ type: 'assistant_text_delta', text: 'Written.' }, ...callTools({ name: 'workspace_write' })],
    callTools({ name: 'ask_choice' }),
    [{ type: 'stop', reason: 'end_turn' }],
  ]);
  expect(result).toMatchObject({ text: 'Written.', failed: false });
  expect(toolHost.calls.map(({ name }) => name)).toEqual(['workspace_write']);
  const offered = requests[0]?.tools.map(({ name }) => name);
  expect(offered).toContain('terminal_run');
  expect(offered).not.toContain('agent');
  expect(offered).not.toContain('ask_choice');
  expect(requests[0]?.systemPrompt).toMatch(/포트 25001[\s\S]*rm -rf[\s\S]*in Korean\.$/);
});

it('retries with the fallback model after an error, and only then', async () => {
  const broken = [new Error('overloaded')];
  const routed = { reasoningEffort: 'low', fallbackModel: 'frontier' };
  const retried = await launch('explore', [broken, sayAndStop('Found.')], routed);
  expect(retried.result).toMatchObject({ text: 'Found.', failed: false });
  expect(retried.requests[1]).toMatchObject({ model: 'frontier' });
  expect(retried.requests[1]).not.toHaveProperty('reasoningEffort');
  expect(retried.requests[1]?.messages).toHaveLength(1);

  const same = await launch('explore', [broken, sayAndStop('Found.')], { ...routed, fallbackModel: 'cheap' });
  expect(same.result).toEqual({ text: '', failed: true, stopReason: 'error' });
  const silent = await launch('explore', [[{ type: 'stop', reason: 'end_turn' }]], routed);
  expect(silent.result).toEqual({ text: '', failed: true, stopReason: 'end_turn' });
});
