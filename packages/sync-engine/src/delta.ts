import type { FileSnapshot } from './project-files';

/** What turned a baseline into the current files. */
export type FileChange = FileUpsert | { kind: 'delete'; relPath: string };

export interface FileUpsert extends FileSnapshot {
  kind: 'upsert';
  /** Where the platform keeps the uploaded bytes. */
  storageObjectPath?: string;
}

export function computeDelta(
  current: readonly FileSnapshot[],
  baseline: readonly FileSnapshot[] = [],
): FileChange[] {
  const before = new Map(baseline.map((file) => [file.relPath, file]));
  const now = new Set(current.map((file) => file.relPath));
  const upserts = current.filter((file) => {
    const old = before.get(file.relPath);
    return !old || !filesEqual(file, old);
  });
  const deleted = baseline.filter((file) => !now.has(file.relPath));
  return [
    ...upserts.map((file) => ({ kind: 'upsert' as const, ...file })),
    ...deleted.map(({ relPath }) => ({ kind: 'delete' as const, relPath })),
  ];
}

/** The platform's side of a binary file has no bytes here, so its size has to do. */
export function filesEqual(
  a: Pick<FileSnapshot, 'content' | 'sizeBytes'>,
  b: Pick<FileSnapshot, 'content' | 'sizeBytes'>,
): boolean {
  return a.content === b.content && (a.content !== null || a.sizeBytes === b.sizeBytes);
}
