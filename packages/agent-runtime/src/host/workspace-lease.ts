import { raceAbort } from '../race-abort';

export interface WorkspaceLease {
  /** Passes the folder to the next waiting turn. Later calls do nothing. */
  release(): void;
}

/** For each folder, a promise that resolves once all queued turns have released the folder. */
const queueTails = new Map<string, Promise<void>>();

/** Waits until the folder is free. Turns get the folder in the order of their calls, across all conversations. */
export async function acquireWorkspaceLease(
  folderKey: string,
  signal?: AbortSignal,
): Promise<WorkspaceLease> {
  const ahead = queueTails.get(folderKey) ?? Promise.resolve();
  let release = () => {};
  const done = new Promise<void>((resolve) => {
    release = resolve;
  });
  const tail = ahead.then(() => done);
  queueTails.set(folderKey, tail);
  tail.then(() => {
    if (queueTails.get(folderKey) === tail) queueTails.delete(folderKey);
  });

  try {
    await raceAbort(ahead, signal);
  } catch (error) {
    release(); // leaves the queue: later turns still wait for the earlier ones
    throw error;
  }
  return { release };
}

export function isWorkspaceBusy(folderKey: string): boolean {
  return queueTails.has(folderKey);
}
