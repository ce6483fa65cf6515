import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { type FolderFiles, getRunnerPlatform } from '@zolt/runner-core/platform/index';
import {
  isDeniedRelativePath,
  type PathRefusal,
  type ResolvedWorkspacePath,
  resolveWithinWorkspace,
} from '../tools/portable/workspace-policy';

export interface ProjectFileOptions {
  maxBytes: number;
  /** What is refused, by its real path relative to the project; without it, what the agent may not read. */
  isDenied?: (relative: string) => boolean;
}

export type ProjectFile = { ok: true; bytes: Uint8Array; path: ResolvedWorkspacePath } | PathRefusal;

/** The only way to read or write files of a project: a program that runs in it can swap them at any moment. */
export function projectFiles(root: string, isDenied = isDeniedRelativePath): FolderFiles {
  return getRunnerPlatform().fs.filesOf(root, isDenied);
}

/** Reads a file by its path relative to the project. Never fails: a refusal says why there is nothing to read. */
export async function readProjectFile(
  root: string,
  input: unknown,
  { maxBytes, isDenied }: ProjectFileOptions,
): Promise<ProjectFile> {
  const named = resolveWithinWorkspace(root, input, { allowDenied: true });
  if (!named.ok) return named;
  const { absolute, relative } = named.path;
  try {
    return { ok: true, bytes: await projectFiles(root, isDenied).read(absolute, maxBytes), path: named.path };
  } catch (error) {
    return { ok: false, reason: `Cannot read '${relative}': ${errorMessageOf(error)}` };
  }
}

const utf8 = new TextDecoder('utf-8', { ignoreBOM: true });

/** Malformed UTF-8 becomes replacement characters; a byte-order mark stays. */
export function decodeText(bytes: Uint8Array): string {
  return utf8.decode(bytes);
}
