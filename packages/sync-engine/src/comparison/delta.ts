import type { FileSnapshot } from '../project/project-files';

/** One difference between the baseline and the current files. */
export type FileChange = FileUpsert | { kind: 'delete'; relPath: string };

export interface FileUpsert extends FileSnapshot {
  kind: 'upsert';
  /** Where the platform keeps the uploaded bytes. */
  storageObjectPath?: string;
}

/** Binary files are compared by `hash`, because only one of the two sides has their bytes. */
export interface ComparedFile extends FileSnapshot {
  hash?: string | undefined;
}

export function computeDelta(
  current: readonly ComparedFile[],
  baseline: readonly ComparedFile[] = [],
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

function filesEqual(a: ComparedFile, b: ComparedFile): boolean {
  return a.content === b.content && (a.content !== null || (a.hash !== undefined && a.hash === b.hash));
}
