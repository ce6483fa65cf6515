import { orderedBuiltinFirst } from './definitions/desktop-tools';
import { type AgentToolOptions, agentRegistrations } from './registrations/agent';
import { type NodeToolsOptions, nodeRegistrations } from './registrations/node';
import { type PlatformToolsOptions, platformRegistrations } from './registrations/platform';
import { type PreviewToolsOptions, previewRegistrations } from './registrations/preview';
import { type QuestionToolsOptions, questionRegistrations } from './registrations/questions';
import { type WorkspaceToolsOptions, workspaceRegistrations } from './registrations/workspace';
import { createToolHostCore } from './tool-host-core';
import type { CatalogToolHost, ToolRegistration } from './types';

/**
 * Options of all tool groups. A tool is left out if its callback or bridge is missing: without `askChoice`, there is no
 * `ask_choice`.
 */
export interface DesktopToolHostOptions
  extends WorkspaceToolsOptions,
    NodeToolsOptions,
    AgentToolOptions,
    PlatformToolsOptions,
    PreviewToolsOptions,
    QuestionToolsOptions {
  /** Tools of MCP servers. A tool is ignored if the host has its own tool of the same name. */
  mcpTools?: readonly ToolRegistration[];
}

export function createDesktopToolHost(options: DesktopToolHostOptions): CatalogToolHost {
  return createToolHostCore(desktopRegistrations(options));
}

/** Returns the tools that these options allow, in the order in which they are sent to the model. */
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
