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
  /**
   * Whether to refuse a file, given its real path relative to the project. By default, files that the agent may not
   * read are refused.
   */
  isDenied?: (relative: string) => boolean;
}

export type ProjectFile = { ok: true; bytes: Uint8Array; path: ResolvedWorkspacePath } | PathRefusal;

/**
 * Always use this to read or write project files. Nothing outside the project is read or changed, even if a program
 * replaces a file by a link at that moment.
 */
export function projectFiles(root: string, isDenied = isDeniedRelativePath): FolderFiles {
  return getRunnerPlatform().fs.filesOf(root, isDenied);
}

/** Reads a file by its path relative to the project. Never throws: a refusal contains the reason. */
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

/** Decodes UTF-8. Malformed bytes become replacement characters; a byte-order mark stays. */
export function decodeText(bytes: Uint8Array): string {
  return utf8.decode(bytes);
}
