/** Runs tasks one after another; a failed task does not stop the next. */
export interface SerialChain {
  run<Result>(task: () => Promise<Result>): Promise<Result>;
}

export function createSerialChain(): SerialChain {
  let last: Promise<unknown> = Promise.resolve();
  return {
    run(task) {
      const result = last.then(task);
      last = result.catch(() => {}); // the next task runs even if this one fails; the caller gets the error
      return result;
    },
  };
}
