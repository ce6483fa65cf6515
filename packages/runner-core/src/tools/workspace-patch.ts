import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { getRunnerPlatform } from '../platform/index';
import {
  applyHunkPlan,
  type HunkDecisions,
  type HunkPlan,
  type HunkResult,
  hunkIdAt,
  type PatchHunk,
  planHunkApplication,
} from './hunk-applier';

export interface PatchOperation {
  type: 'create' | 'replace' | 'delete' | 'patch_hunks';
  /** Relative to the workspace. */
  path: string;
  /** The whole new text of a created or replaced file. */
  content?: string;
  /** The hash of the text that the hunks were written against. */
  baseHash?: string;
  hunks?: PatchHunk[];
}

export interface PatchProposal {
  id: string;
  title?: string;
  summary?: string;
  operations: PatchOperation[];
}

export interface PatchResult {
  proposalId: string;
  /** Always true, because failures are thrown. */
  applied: true;
  /** The path of every operation, with "/" between its parts. */
  files: string[];
}

export interface PatchPolicy {
  /** Takes a path relative to the workspace, with "/" between its parts. */
  isDeniedRelativePath(path: string): boolean;
}

export interface HunkApplyOptions {
  decisions?: HunkDecisions;
  /** Called once the plan is known. Its decisions override `decisions`. */
  resolveDecisions?: (plan: HunkPlan, operation: PatchOperation) => HunkDecisions | Promise<HunkDecisions>;
  /** Applies every hunk that `decisions` does not mention. Ignored if `resolveDecisions` is set. */
  autoApprove?: boolean;
}

export interface HunkOperationOutcome {
  path: string;
  totalHunks: number;
  results: HunkResult[];
  appliedCount: number;
  rejectedCount: number;
  conflictedCount: number;
  /** Some hunks may have been applied nevertheless. */
  failed: boolean;
  baseHashMismatch: boolean;
}

/** Larger files are not edited as text. */
export const MAX_EDITED_BYTES = 16 * 1024 * 1024;

const utf8 = new TextDecoder('utf-8', { fatal: true, ignoreBOM: true });

/**
 * Creates, replaces and deletes whole files, in order. Checks all operations before the first one runs. If one fails
 * nevertheless, the operations before it are not undone.
 */
export async function applyWorkspacePatch(
  workspaceRoot: string,
  { id, operations }: PatchProposal,
  policy: PatchPolicy,
): Promise<PatchResult> {
  const { fs } = getRunnerPlatform();
  const files = fs.filesOf(workspaceRoot, policy.isDeniedRelativePath);
  for (const operation of operations) {
    validatePatchPath(workspaceRoot, operation.path, policy);
    if (operation.type === 'create' || operation.type === 'replace') newTextOf(operation);
  }

  for (const operation of operations) {
    const target = targetOf(workspaceRoot, operation.path);
    switch (operation.type) {
      case 'create':
      case 'replace':
        await files.replace(target, newTextOf(operation));
        break;
      case 'delete':
        if (await fs.isFile(target)) await files.remove(target);
        break;
      case 'patch_hunks':
        throw new Error(
          `patch_hunks operations are routed through the hunk applier, not applyWorkspacePatch (${operation.path}).`,
        );
    }
  }
  return { proposalId: id, applied: true, files: operations.map((operation) => withSlashes(operation.path)) };
}

/** Edits one file by line ranges. If the file can't be read, returns conflicts instead of throwing an error. */
export async function applyHunkOperation(
  workspaceRoot: string,
  operation: PatchOperation,
  options: HunkApplyOptions,
  policy: PatchPolicy,
): Promise<HunkOperationOutcome> {
  validatePatchPath(workspaceRoot, operation.path, policy);
  const { hunks } = operation;
  if (!hunks) throw new Error(`Patch operation has no hunks: ${operation.path}`);

  const files = getRunnerPlatform().fs.filesOf(workspaceRoot, policy.isDeniedRelativePath);
  const target = targetOf(workspaceRoot, operation.path);
  let text: string;
  try {
    // Throws if the file is not in UTF-8: writing back replacement characters would destroy the text.
    text = utf8.decode(await files.read(target, MAX_EDITED_BYTES));
  } catch (error) {
    const conflictReason = `cannot read file: ${errorMessageOf(error)}`;
    const results = hunks.map(
      (_, index): HunkResult => ({ hunkId: hunkIdAt(index), status: 'conflicted', conflictReason }),
    );
    return { ...summarise(operation.path, results), failed: true, baseHashMismatch: false };
  }

  const plan = planHunkApplication(text, hunks, operation.baseHash);
  const { content, results, changed } = applyHunkPlan(plan, await decide(plan, operation, options));
  if (changed) await files.replace(target, content);

  const { baseHashMismatch } = plan;
  const summary = summarise(operation.path, results);
  const isUndecided = !options.autoApprove && !options.resolveDecisions;
  const isWithoutEffect = hunks.length > 0 && !changed && isUndecided;
  return {
    ...summary,
    failed: baseHashMismatch || summary.conflictedCount > 0 || isWithoutEffect,
    baseHashMismatch,
  };
}

/** Throws if a path leaves the workspace or is denied by the policy. Checks the path only, not the links on disk. */
export function validatePatchPath(workspaceRoot: string, patchPath: string, policy: PatchPolicy): void {
  const { path } = getRunnerPlatform();
  const refuseEscape = () => new Error(`Patch path escapes workspace: ${patchPath}`);
  const refuseDenied = () => new Error(`Patch denied path: ${patchPath}`);

  if (path.isAbsolute(patchPath)) throw refuseEscape();
  const named = toRelativePath(patchPath);
  if (named === '..' || named.startsWith('../')) throw refuseEscape();
  if (policy.isDeniedRelativePath(named)) throw refuseDenied();

  const resolved = path.relative(path.resolve(workspaceRoot), targetOf(workspaceRoot, patchPath));
  if (resolved === '..' || resolved.startsWith(`..${path.sep}`) || path.isAbsolute(resolved))
    throw refuseEscape();
  // Catches paths such as "notes/../.env".
  if (policy.isDeniedRelativePath(withSlashes(resolved))) throw refuseDenied();
}

function targetOf(workspaceRoot: string, patchPath: string): string {
  return getRunnerPlatform().path.resolve(workspaceRoot, toRelativePath(patchPath));
}

function toRelativePath(patchPath: string): string {
  return withSlashes(patchPath).replace(/^\/+/, '');
}

function withSlashes(path: string): string {
  return path.replaceAll(getRunnerPlatform().path.sep, '/');
}

function newTextOf({ path, content }: PatchOperation): string {
  if (content === undefined) throw new Error(`Patch operation has no content: ${path}`);
  return content;
}

async function decide(
  plan: HunkPlan,
  operation: PatchOperation,
  { decisions = {}, resolveDecisions, autoApprove }: HunkApplyOptions,
): Promise<HunkDecisions> {
  if (resolveDecisions) return { ...decisions, ...(await resolveDecisions(plan, operation)) };
  if (!autoApprove) return decisions;
  const approved = plan.hunks.map(({ hunkId }) => [hunkId, 'apply'] as const);
  return { ...Object.fromEntries(approved), ...decisions };
}

function summarise(path: string, results: HunkResult[]) {
  const countOf = (status: HunkResult['status']) =>
    results.filter((result) => result.status === status).length;
  return {
    path,
    totalHunks: results.length,
    results,
    appliedCount: countOf('applied'),
    rejectedCount: countOf('rejected'),
    conflictedCount: countOf('conflicted'),
  };
}
