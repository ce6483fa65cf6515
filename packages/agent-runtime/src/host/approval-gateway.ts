/*
 * Decides whether a tool call may run. An optional automatic check comes first and settles the
 * call if it gives a reason; otherwise the question goes to the renderer along with the facts it
 * needs to show. A failed or cancelled question comes back as a refusal with a reason, not as an
 * exception.
 */
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import type { ApprovalGateway } from '@zolt/runner-core/engine-types';
import { allowRuleFor } from '../permissions';
import type { SandboxSummary } from '../protocol/cards';
import { desktopToolUniverse } from '../tools/definitions/desktop-tools';
import { raceAbort } from './race-abort';
import type { AgentHostOptions } from './types';

/**
 * Built once when the module loads. A tool outside this universe counts as a non-shell tool,
 * whatever its own definition says.
 */
export const SHELL_TOOL_NAMES: ReadonlySet<string> = new Set(
  desktopToolUniverse()
    .filter(({ sideEffect }) => sideEffect === 'runs_command')
    .map(({ name }) => name),
);

const CANCELLED_REASON = 'Cancelled before approval was decided.';

type GatewayOptions = Pick<
  AgentHostOptions,
  'autoApproval' | 'onAutoApproved' | 'describeShellSandbox' | 'requestApprovalFromRenderer'
>;

/** Lets a call through when the project's rules allow it, and asks the student otherwise. */
export function createApprovalGateway(conversationId: string, options: GatewayOptions): ApprovalGateway {
  return {
    async requestApproval({ toolUseId, toolName, input, definition }, signal) {
      const isShellTool = SHELL_TOOL_NAMES.has(toolName);
      // The reason doubles as the verdict: undefined or an empty string means the renderer is
      // asked.
      const reason = options.autoApproval?.({ toolName, input, isShellTool });
      if (reason) {
        options.onAutoApproved?.({ conversationId, toolUseId, toolName, input, reason });
        return { approved: true };
      }

      const { name, description, approvalPolicy } = definition;
      try {
        const decision = options.requestApprovalFromRenderer(
          {
            conversationId,
            toolUseId,
            toolName,
            input,
            ...(isShellTool && { sandbox: summarizeSandbox(options.describeShellSandbox) }),
            isShellTool,
            rememberable: allowRuleFor(toolName, input, isShellTool) !== undefined,
            definition: { name, description, approvalPolicy },
          },
          signal,
        );
        // The await keeps a rejection inside this try. Returning the bare promise would skip the
        // catch below.
        return await raceAbort(decision, signal);
      } catch (error) {
        // Looks at the signal, not the error, so a failure after an abort reads as a cancellation.
        return { approved: false, reason: signal.aborted ? CANCELLED_REASON : errorMessageOf(error) };
      }
    },
  };
}

export function summarizeSandbox(describe?: AgentHostOptions['describeShellSandbox']): SandboxSummary {
  if (!describe) return { active: false, reason: 'this host did not state a sandbox boundary' };
  const { active, reason } = describe();
  // A reason is passed on only for an inactive sandbox, and an empty one is left out.
  return active ? { active } : { active, ...(reason && { reason }) };
}
