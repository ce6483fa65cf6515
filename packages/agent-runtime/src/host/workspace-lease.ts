import { raceAbort } from '../race-abort';

export interface WorkspaceLease {
  /** Lets the next in line have the folder; later calls do nothing. */
  release(): void;
}

/** Per folder, the end of its line of holders. */
const lines = new Map<string, Promise<void>>();

/** Waits for a folder, first come first served across every conversation of the process. */
export async function acquireWorkspaceLease(
  folderKey: string,
  signal?: AbortSignal,
): Promise<WorkspaceLease> {
  const ahead = lines.get(folderKey) ?? Promise.resolve();
  let release = () => {};
  const done = new Promise<void>((resolve) => {
    release = resolve;
  });
  const tail = ahead.then(() => done);
  lines.set(folderKey, tail);
  tail.then(() => {
    if (lines.get(folderKey) === tail) lines.delete(folderKey);
  });

  try {
    await raceAbort(ahead, signal);
  } catch (error) {
    release(); // leaves the line without letting anyone overtake the holders ahead
    throw error;
  }
  return { release };
}

export function isWorkspaceBusy(folderKey: string): boolean {
  return lines.has(folderKey);
}
