import type { OwnTool } from '@zolt/agent-protocol/tools/tool-rules';
export const terminalOutputToolDefinition: OwnTool = {
  name: 'terminal_output',
  description: [
    'Retrieves new output of a command that `terminal_run` started with `background: true`.',
    '',
    '- Returns only the stdout and stderr produced since the last `terminal_output` call for that shell, and the status of the shell: running, exited with a code, or killed.',
    '- Use it to watch the log of a development server, or to confirm that the server came up.',
    '- Read-only and auto-approved.',
    '- The optional `filter` keeps only the lines that match it.',
  ].join('\n'),
  approvalPolicy: 'auto',
  sideEffect: 'none',
  inputSchema: {
    type: 'object',
    properties: {
      shellId: {
        type: 'string',
        minLength: 1,
        description: 'The id that `terminal_run` returned when it started the command, e.g. "f0f238".',
      },
      filter: {
        type: 'string',
        description:
          'Optional regular expression. Only output lines that match it are returned, e.g. "error|Local:".',
      },
    },
    required: ['shellId'],
    additionalProperties: false,
  },
};

export const terminalKillToolDefinition: OwnTool = {
  name: 'terminal_kill',
  description: [
    'Stops a background command that `terminal_run` started with `background: true`.',
    '',
    "- Sends SIGTERM (then SIGKILL if it doesn't exit within a couple of seconds) and marks the shell terminated.",
    '- Call it to shut down a development server or watcher that is no longer needed.',
    '- Auto-approved.',
  ].join('\n'),
  approvalPolicy: 'auto',
  sideEffect: 'runs_command',
  inputSchema: {
    type: 'object',
    properties: {
      shellId: {
        type: 'string',
        minLength: 1,
        description: 'The id that `terminal_run` returned when it started the command.',
      },
    },
    required: ['shellId'],
    additionalProperties: false,
  },
};
