/** Runs tasks one after another; a failed task does not stop the next. */
export interface SerialChain {
  run<Result>(task: () => Promise<Result>): Promise<Result>;
}

export function createSerialChain(): SerialChain {
  let last: Promise<unknown> = Promise.resolve();
  return {
    run(task) {
      const result = last.then(task);
      last = result.catch(() => {}); // the caller sees the failure; the chain only needs the order
      return result;
    },
  };
}
