/** The tools that change files of the project. */
export const EDIT_TOOLS: ReadonlySet<string> = new Set([
  'workspace_write',
  'workspace_edit',
  'workspace_apply_patch',
]);
