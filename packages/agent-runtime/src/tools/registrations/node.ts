import { builtin } from '../definitions/desktop-tools';
import { skillLoadToolDefinition } from '../definitions/skills';
import { terminalKillToolDefinition, terminalOutputToolDefinition } from '../definitions/terminal';
import { executeGitDiff } from '../git-diff';
import { executeTerminalKill, executeTerminalOutput, executeTerminalRun } from '../shell/terminal-tools';
import { executeSkillLoad } from '../skill-load';
import type { ToolRegistration } from '../types';

export interface NodeToolsOptions {
  workspaceRoot: string;
  /** The app's own data folder, which commands may not read. */
  userDataDir?: string;
}

/** Tools that need Node, for example to start programs. */
export function nodeRegistrations(options: NodeToolsOptions): ToolRegistration[] {
  return [
    {
      definition: builtin('git_diff'),
      execute: (_, signal) => executeGitDiff(options, signal),
    },
    {
      definition: builtin('terminal_run'),
      execute: ({ toolUseId, input }, signal) => executeTerminalRun(input, { ...options, toolUseId, signal }),
    },
    {
      definition: terminalOutputToolDefinition,
      execute: ({ input }) => executeTerminalOutput(input, options),
    },
    { definition: terminalKillToolDefinition, execute: ({ input }) => executeTerminalKill(input, options) },
    {
      definition: skillLoadToolDefinition,
      execute: ({ input }) => executeSkillLoad(input, options.workspaceRoot),
    },
  ];
}
