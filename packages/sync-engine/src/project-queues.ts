/** Runs the operations of each project one after another. Different projects do not wait for each other. */
export interface ProjectQueues {
  /** Runs the operation after all earlier ones of the project, even if they failed. */
  run<T>(projectId: string, operation: () => Promise<T>): Promise<T>;
  /** Like `run`, for an operation that leaves the folder half changed until it ends. */
  runIncoming<T>(projectId: string, operation: () => Promise<T>): Promise<T>;
  /** Resolves after the last `runIncoming` operation, without waiting for later uploads. */
  untilWhole(projectId: string): Promise<void>;
  /** Resolves when all operations queued so far have ended. */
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

/** Hides a failure from the queue, so that the next operation still runs. The caller of `run` gets the error. */
function settled(result: Promise<unknown>): Promise<unknown> {
  return result.catch(() => undefined);
}
