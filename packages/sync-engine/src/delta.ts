/** What turned a baseline into the current files. */
export type FileChange =
  | {
      kind: 'upsert';
      relPath: string;
      content: string | null;
      bytes?: Uint8Array;
      sizeBytes: number;
      mimeType: string;
      /** Where the platform keeps the uploaded bytes. */
      storageObjectPath?: string;
    }
  | { kind: 'delete'; relPath: string };
