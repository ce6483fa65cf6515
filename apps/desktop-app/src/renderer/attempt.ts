/** Runs the action. An error is reported like an uncaught one, but does not stop the caller. */
export function attempt(action: () => void): void {
  try {
    action();
  } catch (error) {
    reportError(error);
  }
}
