import type { FileSnapshot } from '../project/project-files';

/** What turned a baseline into the current files. */
export type FileChange = FileUpsert | { kind: 'delete'; relPath: string };

export interface FileUpsert extends FileSnapshot {
  kind: 'upsert';
  /** Where the platform keeps the uploaded bytes. */
  storageObjectPath?: string;
}

/** With the hash of a binary file, whose bytes only one of the two sides has. */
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
