/** Runs tasks one after another; a failed task does not stop the next. */
export interface SerialChain {
  run<T>(task: () => Promise<T>): Promise<T>;
  readonly isIdle: boolean;
  /** Settles when everything queued so far has settled. */
  idle(): Promise<void>;
}

export function createSerialChain(): SerialChain {
  let tail: Promise<unknown> = Promise.resolve();
  let pending = 0;
  return {
    run(task) {
      pending += 1;
      const result = tail.then(task);
      tail = result.catch(() => undefined).then(() => void pending--); // the caller sees the failure
      return result;
    },
    get isIdle() {
      return pending === 0;
    },
    idle: () => tail.then(() => undefined),
  };
}
