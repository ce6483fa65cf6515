import { isOneOf, isRecord } from '@zolt/agent-protocol/records';
import { EDIT_TOOLS, toolsThat } from '@zolt/agent-protocol/tools/tool-rules';
import type { AllowRule, PermissionMode } from '../protocol/cards';

export interface PermissionQuery {
  mode: PermissionMode;
  allowRules: readonly AllowRule[];
  toolName: string;
  toolInput: unknown;
  isShellTool: boolean;
  shellSandboxActive: boolean;
}

export const PERMISSION_MODES: readonly PermissionMode[] = ['ask', 'acceptEdits', 'auto'];

/** Tools that affect more than this computer or cost something. No permission mode or allow rule approves them. */
export const NEVER_AUTO = toolsThat(({ approval }) => approval === 'every_time');

/** Characters with which a command line can do more than run one command, such as `;` and `>`. */
export const SHELL_CONTROL = /[;&|`$(){}<>\n\r]/;

export function isPermissionMode(value: unknown): value is PermissionMode {
  return isOneOf(PERMISSION_MODES, value);
}

/** Returns the rule that would allow this call from now on, or undefined if the call cannot be remembered. */
export function allowRuleFor(toolName: string, input: unknown, isShellTool: boolean): AllowRule | undefined {
  if (NEVER_AUTO.has(toolName)) return undefined;
  if (isShellTool) {
    const command = rememberableCommand(input);
    return command === undefined ? undefined : { toolName, command };
  }
  return EDIT_TOOLS.has(toolName) ? { toolName } : undefined;
}

/** Returns a reason if the call needs no approval card, otherwise undefined. */
export function evaluatePermission(query: PermissionQuery): string | undefined {
  const { mode, allowRules, toolName, toolInput, isShellTool, shellSandboxActive } = query;
  if (NEVER_AUTO.has(toolName)) return undefined;
  if (isShellTool && !shellSandboxActive) return undefined;

  const rule = allowRuleFor(toolName, toolInput, isShellTool);
  if (rule && allowRules.some((stored) => sameRule(stored, rule))) {
    return `허용 규칙 — ${rule.command === undefined ? toolName : `\`${rule.command}\``}`;
  }
  if (mode === 'ask') return undefined;
  if (EDIT_TOOLS.has(toolName)) {
    return `${mode === 'auto' ? '자동 승인 모드' : '편집 자동 승인'} — ${toolName}`;
  }
  return mode === 'auto' && isShellTool ? `자동 승인 모드 (샌드박스 활성) — ${toolName}` : undefined;
}

export function sameRule(a: AllowRule, b: AllowRule): boolean {
  return a.toolName === b.toolName && a.command === b.command;
}

function rememberableCommand(input: unknown): string | undefined {
  if (!isRecord(input) || typeof input.command !== 'string') return undefined;
  // Line breaks separate commands: `SHELL_CONTROL` must find them before white space is normalized.
  const command = input.command.trim();
  if (command === '' || SHELL_CONTROL.test(command)) return undefined;
  if (command.endsWith('\\')) return undefined; // `trim` has removed an escaped space that belongs to a file name
  // With quotes or backslashes, white space can be part of a file name.
  return /['"\\]/.test(command) ? command : command.replace(/\s+/g, ' ');
}
