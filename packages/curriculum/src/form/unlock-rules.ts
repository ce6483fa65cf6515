import type { UnlockRule } from '@zolt/agent-protocol/course/capabilities';

export const SPACE_DODGER_UNLOCK: UnlockRule = {
  target: { kind: 'project', id: 'space-dodger' },
  challengeable: true,
  display: [
    { capabilityId: 'workflow.agent', min: 3 },
    { capabilityId: 'workflow.loop', min: 3 },
  ],
  clauses: [
    { kind: 'level', capabilityId: 'workflow.agent', min: 3 },
    { kind: 'level', capabilityId: 'workflow.loop', min: 3 },
    { kind: 'evidence', capabilityId: 'evaluation', type: 'verification', min: 1 },
  ],
};

export const ZOLT_PROJECT_UNLOCK: UnlockRule = {
  target: { kind: 'project', id: 'zolt-project' },
  challengeable: true,
  display: [
    { capabilityId: 'workflow.prompt', min: 3 },
    { capabilityId: 'evaluation', min: 2 },
  ],
  clauses: [
    { kind: 'level', capabilityId: 'workflow.prompt', min: 3 },
    { kind: 'level', capabilityId: 'evaluation', min: 2 },
  ],
};
