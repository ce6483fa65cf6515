import type { ProvisionResult } from '@zolt/agent-runtime/protocol/learning';
import type { PromptFacts } from '../hosts/host-manager';

/** A starter and the folder that contains it. */
export interface ProvisionedTemplate {
  workspaceRoot: string;
  templateId: string;
}

/** Starters with missions about what the student finds out alone: the agent is not told about earlier projects. */
export const PROJECT_MEMORY_GATED_TEMPLATES: ReadonlySet<string> = new Set([
  'zolt-project',
  'data-library-rank',
  'data-before-sharing',
  'data-number-traps',
  'data-one-number',
]);

/** Whether a folder's agent works without the web platform's memory of the student's projects. */
export function skipsProjectMemory({
  workspaceRoot,
  provisionedTemplate,
  readMarker,
}: {
  workspaceRoot: string;
  provisionedTemplate: ProvisionedTemplate | undefined;
  readMarker(folder: string): string | null;
}): boolean {
  if (workspaceRoot === '') return false;
  const isGated = (templateId: string | null | undefined) =>
    PROJECT_MEMORY_GATED_TEMPLATES.has(templateId ?? '');
  const isProvisionedHere = provisionedTemplate?.workspaceRoot === workspaceRoot;
  return (isProvisionedHere && isGated(provisionedTemplate.templateId)) || isGated(readMarker(workspaceRoot));
}

/** Whether a new starter has made the agent's system prompt outdated. */
export function promptGoesStaleAfterProvision({
  status,
  built,
  freshNow,
  gatedNow,
}: {
  status: ProvisionResult['status'];
  built: Pick<PromptFacts, 'fresh' | 'projectMemory'>;
  freshNow: boolean;
  gatedNow: boolean;
}): boolean {
  return status === 'provisioned' && ((built.fresh && !freshNow) || (built.projectMemory && gatedNow));
}
