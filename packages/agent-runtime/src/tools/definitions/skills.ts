import type { OwnTool } from '@zolt/agent-protocol/tools/tool-rules';
export const skillLoadToolDefinition: OwnTool = {
  name: 'skill_load',
  description: [
    "Loads a skill's full instructions by its name.",
    '',
    '- The system prompt lists the skills under "[스킬]".',
    "- When a task matches a skill's description, call this tool BEFORE you start the work. Then follow the loaded instructions; for that task they override your defaults.",
    "- The result names the skill's folder (SKILL_DIR) and the paths of the skill's files, for use with `terminal_run`.",
  ].join('\n'),
  approvalPolicy: 'auto',
  sideEffect: 'none',
  inputSchema: {
    type: 'object',
    properties: {
      name: {
        type: 'string',
        minLength: 1,
        description: 'Skill name exactly as listed in the system prompt.',
      },
    },
    required: ['name'],
    additionalProperties: false,
  },
};
