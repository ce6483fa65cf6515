import { builtin } from '../definitions/desktop-tools';
import { errorResult, textResult } from '../results';
import type { AgentLaunchRequest, SubAgentResult } from '../sub-agent';
import type { ToolRegistration } from '../types';

export interface AgentToolOptions {
  agentLauncher?: (request: AgentLaunchRequest) => Promise<SubAgentResult>;
}

export function agentRegistrations({ agentLauncher }: AgentToolOptions): ToolRegistration[] {
  if (!agentLauncher) return [];
  return [
    {
      definition: builtin('agent'),
      async execute({ toolUseId, input }, signal) {
        const task = input as Pick<AgentLaunchRequest, 'description' | 'prompt' | 'subagent_type'>;
        const { description, prompt, subagent_type } = task;
        const launch = { description, prompt, subagent_type, toolUseId, signal };
        const { text, failed } = await agentLauncher(launch);
        return (failed ? errorResult : textResult)(text || '(sub-agent returned no text)');
      },
    },
  ];
}
