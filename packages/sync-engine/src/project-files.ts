/** One file of a project as the two sides compare it. */
export interface FileSnapshot {
  /** Relative to the project, with forward slashes. */
  relPath: string;
  /** Null for a binary file. */
  content: string | null;
  /** Only for a binary file that was read from disk. */
  bytes?: Uint8Array;
  sizeBytes: number;
  mimeType: string;
}
