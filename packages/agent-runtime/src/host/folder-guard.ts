import type { ToolDefinition } from '@zolt/agent-protocol/tools';
import type { ToolHost } from '@zolt/runner-core/engine-types';
import { isParallelSafeToolCall } from '@zolt/runner-core/tool-calls';
import { desktopToolUniverse } from '../tools/definitions/desktop-tools';
import { acquireWorkspaceLease, isWorkspaceBusy, type WorkspaceLease } from './workspace-lease';

/**
 * Keeps two turns from changing the project folder at the same time: calls that may change it wait while another turn
 * holds the folder.
 */
export interface FolderGuard {
  readonly toolHost: ToolHost;
  /** Whether the turn has held the folder. Otherwise, it has changed no files. */
  hasBeenHeld(): boolean;
  /** Releases the folder at the end of the turn. */
  release(): Promise<void>;
}

export interface FolderGuardOptions {
  toolHost: ToolHost;
  tools: readonly ToolDefinition[];
  mutatingToolNames: ReadonlySet<string>;
  /** If absent, no tool call has to wait. */
  workspaceRoot?: string;
  signal: AbortSignal;
  onWait(status: 'started' | 'ended'): void;
}

export function createFolderGuard(options: FolderGuardOptions): FolderGuard {
  const { toolHost, workspaceRoot, signal, onWait } = options;
  if (!workspaceRoot) return { toolHost, hasBeenHeld: () => true, release: async () => {} };
  let acquisition: Promise<WorkspaceLease> | undefined;
  let hasBeenHeld = false;

  const acquireFolder = async () => {
    const mustWait = !acquisition && isWorkspaceBusy(workspaceRoot);
    if (mustWait) onWait('started');
    acquisition ??= acquireWorkspaceLease(workspaceRoot, signal);
    try {
      await acquisition;
      hasBeenHeld = true;
    } finally {
      if (mustWait) onWait('ended');
    }
  };

  return {
    toolHost: {
      ...toolHost,
      async execute(request, callSignal) {
        if (needsWorkspaceLease(options, request.name, request.input)) await acquireFolder();
        return toolHost.execute(request, callSignal);
      },
    },
    hasBeenHeld: () => hasBeenHeld,
    async release() {
      const lease = await acquisition?.catch(() => undefined); // a cancelled wait has nothing to release
      lease?.release();
    },
  };
}

/**
 * Whether a tool call needs the folder for its turn alone: it may change something, and cannot run in parallel with
 * other calls.
 */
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
