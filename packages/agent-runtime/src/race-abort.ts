import { abortError } from '@zolt/agent-protocol/errors';

/** Settles like the promise, or rejects with an abort error as soon as the signal is aborted. */
export function raceAbort<T>(
  promise: PromiseLike<T>,
  signal?: AbortSignal,
  message = 'The operation was aborted.',
): Promise<T> {
  return new Promise((resolve, reject) => {
    const onAbort = () => reject(abortError(message));
    if (signal?.aborted) onAbort();
    else signal?.addEventListener('abort', onAbort, { once: true });
    promise.then(resolve, reject).then(() => signal?.removeEventListener('abort', onAbort));
  });
}
