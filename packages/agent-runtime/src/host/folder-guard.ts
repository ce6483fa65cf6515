import type { ToolDefinition } from '@zolt/agent-protocol/tools';
import type { ToolHost } from '@zolt/runner-core/engine-types';
import { isParallelSafeToolCall } from '@zolt/runner-core/tool-calls';
import { desktopToolUniverse } from '../tools/definitions/desktop-tools';
import { acquireWorkspaceLease, isWorkspaceBusy, type WorkspaceLease } from './workspace-lease';

/** Lets one turn's calls that change the project folder wait until no other turn holds it. */
export interface FolderGuard {
  readonly toolHost: ToolHost;
  /** Gives the folder back at the end of the turn. */
  release(): Promise<void>;
}

export interface FolderGuardOptions {
  toolHost: ToolHost;
  tools: readonly ToolDefinition[];
  mutatingToolNames: ReadonlySet<string>;
  /** Without a folder nothing is guarded. */
  workspaceRoot?: string;
  signal: AbortSignal;
  onWait(status: 'started' | 'ended'): void;
}

export function createFolderGuard(options: FolderGuardOptions): FolderGuard {
  const { toolHost, workspaceRoot, signal, onWait } = options;
  if (!workspaceRoot) return { toolHost, release: async () => {} };
  let acquisition: Promise<WorkspaceLease> | undefined;

  const ownFolder = async () => {
    const waits = !acquisition && isWorkspaceBusy(workspaceRoot);
    if (waits) onWait('started');
    acquisition ??= acquireWorkspaceLease(workspaceRoot, signal);
    try {
      await acquisition;
    } finally {
      if (waits) onWait('ended');
    }
  };

  return {
    toolHost: {
      ...toolHost,
      async execute(request, callSignal) {
        if (needsWorkspaceLease(options, request.name, request.input)) await ownFolder();
        return toolHost.execute(request, callSignal);
      },
    },
    async release() {
      const lease = await acquisition?.catch(() => undefined); // a cancelled wait holds nothing
      lease?.release();
    },
  };
}

/** Exactly the calls that may change something and that the engine never runs side by side. */
export function needsWorkspaceLease(
  { tools, mutatingToolNames }: Pick<FolderGuardOptions, 'tools' | 'mutatingToolNames'>,
  name: string,
  input: unknown,
): boolean {
  if (!mutatingToolNames.has(name)) return false;
  const definition = tools.find((tool) => tool.name === name);
  return !definition || !isParallelSafeToolCall(definition, input);
}

export function mutatingToolNamesOf(tools: readonly ToolDefinition[]): ReadonlySet<string> {
  const changing = [...desktopToolUniverse(), ...tools].filter(({ sideEffect }) => sideEffect !== 'none');
  return new Set(['agent', ...changing.map(({ name }) => name)]);
}
