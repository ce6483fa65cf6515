import type { Conversation } from '@zolt/agent-protocol/conversation';
import type { ToolDefinition } from '@zolt/agent-protocol/tools';
import { toolsThat } from '@zolt/agent-protocol/tools/tool-rules';
import { runAgentLoop } from '@zolt/runner-core/agent-loop';
import type { ApprovalGateway, ModelProvider, TurnStopReason } from '@zolt/runner-core/engine-types';
import type { SubAgentKind, SubAgentRouting } from '@zolt/runner-core/model-tiers';
import { assembleSystemPrompt } from '@zolt/runner-core/prompt/assemble';
import { desktopPieces } from '@zolt/runner-core/prompt/pieces/desktop';
import { getMainLocale } from '../i18n/main-texts';
import { describeMachine } from '../prompt/system-prompt';
import { desktopToolUniverse } from './definitions/desktop-tools';
import type { CatalogToolHost } from './types';

/** A task for a helper: a sub-agent with its own conversation. */
export interface AgentLaunchRequest {
  /** A short title for the task. */
  description: string;
  /** The helper sees only this text, not the agent's conversation. */
  prompt: string;
  subagent_type: SubAgentKind;
  toolUseId: string;
  signal: AbortSignal;
}

export interface SubAgentResult {
  /** The last text that the helper wrote. May be empty. */
  text: string;
  failed: boolean;
  stopReason: TurnStopReason;
}

export interface SubAgentDeps extends SubAgentRouting {
  workspaceRoot: string;
  provider: ModelProvider;
  toolHost: CatalogToolHost;
  approvalGateway: ApprovalGateway;
  idFactory?: () => string;
}

/** Tools of `explore` helpers. They are read-only. */
export const EXPLORE_ALLOWED = toolsThat(({ helpers }) => helpers === 'all');

/** Tools that no helper may use, such as questions: they belong in the conversation that the student sees. */
export const SUBAGENT_EXCLUDED = toolsThat(({ helpers }) => helpers === 'none');

/** Instructions that apply only on the desktop. The helpers' system prompts are shared with other apps. */
const NOTES: Readonly<Record<SubAgentKind, (workspaceRoot: string) => string>> = {
  explore: () => '`symbol_resolve` and diagnostics are not available here: use workspace_search instead.',
  general(workspaceRoot) {
    const environment = describeMachine(workspaceRoot);
    const context = { recipe: 'desktop-main', locale: 'ko', environment };
    const pieces = [desktopPieces.environment, desktopPieces.safety];
    const language = getMainLocale() === 'en' ? 'English' : 'Korean';
    return [
      ...pieces.map((piece) => piece.render(context).join('\n')),
      `Write everything that the student will read in ${language}.`,
    ].join('\n\n');
  },
};

const FAILURES: ReadonlySet<TurnStopReason> = new Set(['error', 'max_iterations', 'repair_cap']);

/** Runs a helper and returns its last text. If the run fails, `failed` is set. */
export async function runDesktopSubAgent(
  input: AgentLaunchRequest,
  deps: SubAgentDeps,
): Promise<SubAgentResult> {
  const id = deps.idFactory?.() ?? createId();
  const attempt = async (model: string, reasoningEffort?: string): Promise<SubAgentResult> => {
    const { stopReason, conversation } = await runAgentLoop({
      conversation: newConversation(id, input),
      provider: deps.provider,
      toolHost: deps.toolHost,
      approvalGateway: deps.approvalGateway,
      systemPrompt: `${assembleSystemPrompt({
        recipe: input.subagent_type === 'explore' ? 'subagent-explore' : 'subagent-general',
        locale: 'en',
      })}\n\n${NOTES[input.subagent_type](deps.workspaceRoot)}`,
      tools: desktopSubagentCatalog(input.subagent_type, deps.toolHost.catalog),
      model,
      ...(reasoningEffort && { generation: { reasoningEffort } }),
      signal: input.signal,
      disableCompaction: true,
    });
    const text = extractFinalAssistantText(conversation);
    return { text, failed: !text || FAILURES.has(stopReason), stopReason };
  };

  const result = await attempt(deps.model, deps.reasoningEffort);
  const { fallbackModel } = deps;
  const shouldRetry = result.stopReason === 'error' && !input.signal.aborted;
  return shouldRetry && fallbackModel && fallbackModel !== deps.model ? attempt(fallbackModel) : result;
}

/** Returns the tools that a helper of this type may use. */
export function desktopSubagentCatalog(
  type: SubAgentKind,
  catalog: readonly ToolDefinition[] = desktopToolUniverse(),
): ToolDefinition[] {
  return catalog.filter(({ name }) =>
    type === 'explore' ? EXPLORE_ALLOWED.has(name) : !SUBAGENT_EXCLUDED.has(name),
  );
}

/** Returns the helper's last message with text. The very last message may contain only tool calls. */
export function extractFinalAssistantText({ messages }: Conversation): string {
  const answers = messages
    .filter(({ role }) => role === 'assistant')
    .map(({ content }) => content.map((block) => (block.type === 'text' ? block.text : '')).join(''));
  return answers.findLast((answer) => answer.trim())?.trim() ?? '';
}

function newConversation(id: string, { description, prompt }: AgentLaunchRequest): Conversation {
  const now = new Date().toISOString();
  return {
    id,
    title: description,
    createdAt: now,
    updatedAt: now,
    messages: [{ role: 'user', content: [{ type: 'text', text: prompt }] }],
  };
}

function createId(): string {
  return `subagent_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 8)}`;
}
