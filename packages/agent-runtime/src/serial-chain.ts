/** Runs tasks one after another; a failed task does not stop the next. */
export interface SerialChain {
  run<T>(task: () => Promise<T>): Promise<T>;
  readonly isIdle: boolean;
  /** Settles when everything queued so far has settled. */
  idle(): Promise<void>;
}

/** One chain per subject: a task waits only for earlier tasks of the same subject. */
export interface SerialChains<Subject> {
  run<T>(subject: Subject, task: () => Promise<T>): Promise<T>;
  idle(): Promise<void>;
}

export function createSerialChains<Subject>(): SerialChains<Subject> {
  const chains = new Map<Subject, SerialChain>();
  return {
    run(subject, task) {
      const chain = chains.get(subject) ?? createSerialChain();
      chains.set(subject, chain);
      return chain.run(task);
    },
    async idle() {
      await Promise.all([...chains.values()].map((chain) => chain.idle()));
    },
  };
}

export function createSerialChain(): SerialChain {
  let tail: Promise<unknown> = Promise.resolve();
  let pending = 0;
  return {
    run(task) {
      pending += 1;
      const result = tail.then(task);
      tail = result.catch(() => undefined).then(() => void pending--); // the caller gets the error through `result`
      return result;
    },
    get isIdle() {
      return pending === 0;
    },
    idle: () => tail.then(() => undefined),
  };
}
