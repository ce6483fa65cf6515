import type { ToolDefinition } from '@zolt/agent-protocol/tools';
import { toolsThat } from '@zolt/agent-protocol/tools/tool-rules';
import { line } from '../prompt/text';

/** The tools that cannot change anything and help to prepare a plan. */
export const PLAN_MODE_ALLOWED_TOOL_NAMES = toolsThat(({ inPlans }) => inPlans);

/** Checks the definitions as well as the names: a tool with an allowed name could still change something. */
export function filterReadOnlyTools(tools: readonly ToolDefinition[]): ToolDefinition[] {
  return tools.filter(
    ({ name, approvalPolicy, sideEffect }) =>
      PLAN_MODE_ALLOWED_TOOL_NAMES.has(name) && approvalPolicy === 'auto' && sideEffect === 'none',
  );
}

const PLAN_PROMPT_ADDENDUM = [
  'PLAN MODE:',
  line(
    '- Plan mode takes precedence over any standing instruction to act straight away',
    'or to choose defaults without asking.',
  ),
  line(
    '- Only planning-safe, read-only tools are available. Use them to investigate (read, search, load skill',
    'instructions) while you prepare the plan, and do not attempt any change: writing, editing, terminal and',
    'delegation tools are withheld until the plan is approved.',
  ),
  line(
    "- When a product or implementation decision is the user's to make and a guess could change the outcome,",
    'ask with ask_choice and wait for the answer. One further brief set of questions is fine while a genuine',
    'decision is still open; do not ask about routine details that you can safely infer.',
  ),
  '- Produce a short, numbered list of the steps you intend to take.',
  '- In every step, list each file you would change and each tool you would use.',
  '- Keep the steps concrete and the set of changes as small as possible.',
  line(
    '- End the turn (end_turn) only when the plan is ready for review.',
    'The user may then edit it, ask for a revision, approve it or cancel it.',
  ),
].join('\n');

export function buildPlanPromptAddendum(): string {
  return PLAN_PROMPT_ADDENDUM;
}

/** Returns the message that makes the agent carry out an approved plan, followed by the student's comment on it. */
export function buildExecutionMessage(planText: string, userText: string): string {
  const quotedPlan = planText.split(/\r?\n/).map((planLine) => `> ${planLine}`);
  const followUp = userText.trim();
  return [
    'Execute the following plan you produced. Stay within its scope.',
    '',
    ...quotedPlan,
    ...(followUp ? ['', '', followUp] : []),
  ]
    .join('\n')
    .trimEnd();
}
