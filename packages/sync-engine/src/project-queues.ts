/** Runs the operations of each project one after another. Those of different projects do not wait for each other. */
export interface ProjectQueues {
  /** Runs after everything asked of the project before, whether that succeeded or not. */
  run<T>(projectId: string, operation: () => Promise<T>): Promise<T>;
  /** The same for an operation that leaves the folder half changed until it has ended. */
  runIncoming<T>(projectId: string, operation: () => Promise<T>): Promise<T>;
  /** Settles when the folder is whole, however long an upload may take. */
  untilWhole(projectId: string): Promise<void>;
  /** Settles when everything asked so far has settled. */
  idle(): Promise<void>;
}

export function createProjectQueues(): ProjectQueues {
  const last = new Map<string, Promise<unknown>>();
  const lastIncoming = new Map<string, Promise<unknown>>();

  function run<T>(projectId: string, operation: () => Promise<T>): Promise<T> {
    const result = (last.get(projectId) ?? Promise.resolve()).then(operation);
    last.set(projectId, settled(result));
    return result;
  }

  return {
    run,
    runIncoming(projectId, operation) {
      const result = run(projectId, operation);
      lastIncoming.set(projectId, settled(result));
      return result;
    },
    async untilWhole(projectId) {
      await lastIncoming.get(projectId);
    },
    async idle() {
      await Promise.all(last.values());
    },
  };
}

/** The caller sees the failure; the queue only needs the order. */
function settled(result: Promise<unknown>): Promise<unknown> {
  return result.catch(() => undefined);
}
