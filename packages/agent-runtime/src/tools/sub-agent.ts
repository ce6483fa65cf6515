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

/** A task that an agent hands to a helper with a conversation of its own. */
export interface AgentLaunchRequest {
  /** Short, for the student. */
  description: string;
  /** Everything that the helper is told. */
  prompt: string;
  subagent_type: SubAgentKind;
  toolUseId: string;
  signal: AbortSignal;
}

export interface SubAgentResult {
  /** The helper's last words; may be empty. */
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

/** All that a helper may use who only looks around. */
export const EXPLORE_ALLOWED = toolsThat(({ helpers }) => helpers === 'all');

/** What stays with the conversation that the student sees. */
export const SUBAGENT_EXCLUDED = toolsThat(({ helpers }) => helpers === 'none');

/** What the helpers' texts, which other hosts share, do not say of this one. */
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

/** Runs a helper to its end; its conversation is gone afterwards. A failed run is a result, not an error. */
export async function runDesktopSubAgent(
  input: AgentLaunchRequest,
  deps: SubAgentDeps,
): Promise<SubAgentResult> {
  const id = deps.idFactory?.() ?? timedId();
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
  const isWorthAnother = result.stopReason === 'error' && !input.signal.aborted;
  return isWorthAnother && fallbackModel && fallbackModel !== deps.model ? attempt(fallbackModel) : result;
}

/** The tools of a helper, in the order of the catalogue. */
export function desktopSubagentCatalog(
  type: SubAgentKind,
  catalog: readonly ToolDefinition[] = desktopToolUniverse(),
): ToolDefinition[] {
  return catalog.filter(({ name }) =>
    type === 'explore' ? EXPLORE_ALLOWED.has(name) : !SUBAGENT_EXCLUDED.has(name),
  );
}

/** The newest answer with words in it: a helper may end on a bare tool call. */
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

function timedId(): string {
  return `subagent_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 8)}`;
}
