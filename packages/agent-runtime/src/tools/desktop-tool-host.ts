import { orderedBuiltinFirst } from './definitions/desktop-tools';
import { type AgentToolOptions, agentRegistrations } from './registrations/agent';
import { type NodeToolsOptions, nodeRegistrations } from './registrations/node';
import { type PlatformToolsOptions, platformRegistrations } from './registrations/platform';
import { type PreviewToolsOptions, previewRegistrations } from './registrations/preview';
import { type QuestionToolsOptions, questionRegistrations } from './registrations/questions';
import { type WorkspaceToolsOptions, workspaceRegistrations } from './registrations/workspace';
import { createToolHostCore } from './tool-host-core';
import type { CatalogToolHost, ToolRegistration } from './types';

/** Each group of tools names what it needs; tools whose bridge is absent are not served. */
export interface DesktopToolHostOptions
  extends WorkspaceToolsOptions,
    NodeToolsOptions,
    AgentToolOptions,
    PlatformToolsOptions,
    PreviewToolsOptions,
    QuestionToolsOptions {
  /** The tools of other servers; a name that the desktop serves itself stays its own. */
  mcpTools?: readonly ToolRegistration[];
}

export function createDesktopToolHost(options: DesktopToolHostOptions): CatalogToolHost {
  return createToolHostCore(desktopRegistrations(options));
}

/** In the order in which the model is offered the tools. */
export function desktopRegistrations(options: DesktopToolHostOptions): ToolRegistration[] {
  const registrations = [
    ...workspaceRegistrations(options),
    ...nodeRegistrations(options),
    ...agentRegistrations(options),
    ...platformRegistrations(options),
    ...questionRegistrations(options),
    ...previewRegistrations(options),
  ];
  const byName = new Map(registrations.map((registration) => [registration.definition.name, registration]));
  const local = orderedBuiltinFirst([...byName.keys()]).flatMap((name) => byName.get(name) ?? []);
  return [...local, ...(options.mcpTools ?? [])];
}
