/** Does something whose failure must not hold up what follows; the failure is reported as if nobody had caught it. */
export function attempt(action: () => void): void {
  try {
    action();
  } catch (error) {
    reportError(error);
  }
}
