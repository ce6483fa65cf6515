export function errorMessageOf(error: unknown): string {
  return error instanceof Error ? error.message : String(error);
}

/** Cancellation travels as an error of this name, whoever raises it. */
export function isAbortError(error: unknown): boolean {
  return error instanceof Error && error.name === 'AbortError';
}

export function abortError(message: string): Error {
  return Object.assign(new Error(message), { name: 'AbortError' });
}
