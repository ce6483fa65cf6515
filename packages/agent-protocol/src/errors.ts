export function errorMessageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** Cancellations are thrown as errors with this name, both by this app and by web APIs such as `fetch`. */
export function isAbortError(error: unknown): boolean {
  return error instanceof Error && error.name === 'AbortError';
}

export function abortError(message: string): Error {
  return Object.assign(new Error(message), { name: 'AbortError' });
}
