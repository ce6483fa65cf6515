/*
 * Decides whether a tool call may run. `requestApproval` first consults the rule callbacks and
 * returns at once if one gives a reason. Otherwise it records the state of the affected files,
 * sends a card and waits for the answer or the end of the turn. It then reads the files again, and
 * an approval stands only if they are unchanged. A gateway keeps no state between calls.
 */
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { isRecord } from '@zolt/agent-protocol/records';
import type { ApprovalDecision, ApprovalGateway, ApprovalRequest } from '@zolt/runner-core/engine-types';
import type { AgentHostOptions } from '../host/types';
import { readProjectText } from '../project/project-text';
import type { ApprovalDiff, SandboxSummary } from '../protocol/cards';
import { raceAbort } from '../race-abort';
import { desktopToolUniverse } from '../tools/definitions/desktop-tools';
import { resolveStoredPath } from '../tools/portable/workspace-policy';
import { buildApprovalDiff } from './approval-diff';
import { allowRuleFor } from './permissions';
import { readPatchedFiles, replacesFile } from './replaced-file';

/**
 * Derived from the side effect in the definitions, so a new desktop tool that runs commands is
 * included without a change here.
 */
export const SHELL_TOOL_NAMES: ReadonlySet<string> = new Set(
  desktopToolUniverse()
    .filter(({ sideEffect }) => sideEffect === 'runs_command')
    .map(({ name }) => name),
);

const CANCELLED_REASON = 'Cancelled before approval was decided.';
/**
 * Goes back as the reason of a refusal, so it also says what to do before the next attempt.
 */
const CHANGED_MEANWHILE =
  'Nothing was changed: somebody has written in one of these files since the patch was made. Read them again first.';

type GatewayOptions = Pick<
  AgentHostOptions,
  | 'workspaceRoot'
  | 'missionApproval'
  | 'autoApproval'
  | 'onAutoApproved'
  | 'describeShellSandbox'
  | 'requestApprovalFromRenderer'
>;

/**
 * Approves a tool call if the rules allow it, and asks the student otherwise. A mission's rules apply to the agent and
 * its sub-agents. The project's rules apply only to the agent, and only the agent's cards offer to remember a call.
 */
export function createApprovalGateway(
  conversationId: string,
  caller: 'agent' | 'helper',
  options: GatewayOptions,
): ApprovalGateway {
  const isAgent = caller === 'agent';

  async function requestApproval(request: ApprovalRequest, signal: AbortSignal): Promise<ApprovalDecision> {
    const { toolUseId, toolName, input, definition } = request;
    const isShellTool = SHELL_TOOL_NAMES.has(toolName);
    // Read once per call, so that the rules and the card are given the same sandbox state.
    const sandbox = summarizeSandbox(options.describeShellSandbox);
    const call = { toolName, toolInput: input, isShellTool, shellSandboxActive: sandbox.active };
    const missionReason = options.missionApproval?.(toolName, sandbox.active);
    // The project rule is consulted only if the mission gives null or undefined. For a helper
    // without a mission reason this yields false, which leads to the card.
    const reason = missionReason ?? (isAgent && options.autoApproval?.(call));
    if (reason) {
      const allowedBy = missionReason ? 'mission' : 'project';
      if (isAgent)
        options.onAutoApproved?.({ conversationId, toolUseId, toolName, input, reason, allowedBy });
      return { approved: true };
    }

    const { name, description, approvalPolicy } = definition;
    // Both snapshots must be taken before the card opens. Taken later, they could already contain
    // an edit that the student made meanwhile, and the comparison below would miss it.
    const { diff, replaced, isReplacing } = await describeChange(toolName, input, options.workspaceRoot);
    // A patch lists its files under `operations`, which `describeChange` does not read for its
    // snapshot. For other tools this is a constant string, so it cannot cause a refusal.
    const patched = await readPatchedFiles(toolName, input, options.workspaceRoot);
    // The conditional spreads leave a key out instead of setting it to undefined. A helper's card
    // therefore has no `sandbox`, `isShellTool` or `rememberable` at all.
    const card = {
      conversationId,
      toolUseId,
      toolName,
      input,
      definition: { name, description, approvalPolicy },
      ...(diff && { diff }),
      ...(isReplacing && { replacesFile: true }),
      ...(isAgent && {
        ...(isShellTool && { sandbox }),
        isShellTool,
        rememberable: allowRuleFor(toolName, input, isShellTool) !== undefined,
      }),
    };
    try {
      const asked = options.requestApprovalFromRenderer(card, signal);
      const decision = await raceAbort(asked, signal).catch((error) => {
        // A rejection after an abort may hide an answer that the card already has, so `asked` is
        // examined once more. Other errors become a refusal in the outer `catch`.
        if (signal.aborted) return refusalAfterAbort(asked);
        throw error;
      });
      // A call that replaces or deletes a file would also remove text that was added since the card opened.
      const current = await describeChange(toolName, input, options.workspaceRoot);
      // `replaced` and `patched` reveal edited text, for example `old` that became `by the
      // student`. `isReplacing` reveals a file that has appeared at a path where the call would
      // create one.
      const isAsShown =
        current.replaced === replaced &&
        current.isReplacing === isReplacing &&
        patched === (await readPatchedFiles(toolName, input, options.workspaceRoot));
      // Only an approval is overruled. A refusal keeps its own reason, even if the files have
      // changed too.
      return decision.approved && !isAsShown ? { approved: false, reason: CHANGED_MEANWHILE } : decision;
    } catch (error) {
      return { approved: false, reason: errorMessageOf(error) };
    }
  }

  return { requestApproval };
}

/**
 * Returns the refusal for an aborted turn. If the card was closed just before the abort, keeps the reason for closing
 * it.
 */
async function refusalAfterAbort(asked: Promise<ApprovalDecision>): Promise<ApprovalDecision> {
  // If `asked` is already settled, its reactions run before the timer and it wins. If the card is
  // still open, the timer wins, so an aborted turn does not wait for the student. A failed request
  // counts as a card without a reason.
  const closed = await Promise.race([asked.catch(() => undefined), nextEventLoopTurn()]);
  // An approval that came just before the abort also ends as a refusal, because its turn is over.
  return { approved: false, reason: closed?.reason ?? CANCELLED_REASON };
}

/**
 * A timer instead of a resolved promise lets all promise reactions that are already queued run
 * first.
 */
const nextEventLoopTurn = () => new Promise<undefined>((resolve) => setTimeout(resolve, 0, undefined));

/**
 * A host that describes no sandbox counts as having none. The reason is passed on only for an
 * inactive sandbox.
 */
export function summarizeSandbox(describe?: AgentHostOptions['describeShellSandbox']): SandboxSummary {
  if (!describe) return { active: false, reason: 'this host did not state a sandbox boundary' };
  const { active, reason } = describe();
  return active ? { active } : { active, ...(reason && { reason }) };
}

/**
 * A snapshot of what one call would change. `requestApproval` compares `replaced` and
 * `isReplacing` before and after the card; `diff` is only for display.
 */
interface Change {
  diff?: ApprovalDiff | null;
  /** Current text of the file that a write would replace, or null if there is none. */
  replaced?: string | null;
  isReplacing: boolean;
}

async function describeChange(toolName: string, input: unknown, workspaceRoot = ''): Promise<Change> {
  const isReplacing = await replacesFile(toolName, input, workspaceRoot);
  const namesFile = workspaceRoot !== '' && isRecord(input) && input.file_path !== undefined;
  const file = namesFile ? await resolveStoredPath(workspaceRoot, input.file_path) : undefined;
  let replaced: string | null | undefined;
  // Hands the text to the diff and keeps it in `replaced`, so the later comparison uses exactly
  // the text that the card's diff was built from. The path is resolved beforehand because this
  // callback is synchronous.
  const read = () => {
    replaced = file?.ok ? readProjectText(workspaceRoot, file.path.relative) : null;
    return replaced;
  };
  try {
    const diff = buildApprovalDiff(toolName, input, read);
    return { diff, isReplacing, ...(replaced !== undefined && { replaced }) };
  } catch (error) {
    // A failed diff costs only the preview: the card still opens and can still say that a file is
    // replaced.
    console.warn('[ZOLT] approval diff failed:', error);
    return { isReplacing };
  }
}
