/** Marks a conversation that belongs to no folder. The blank keeps it from ever being a path. */
export const FREE_SCOPE = ' free';

/** What is on screen, as far as it decides which conversations are listed. */
export interface ScopeView {
  /** The open folder. */
  here: string;
  /** The folder in which conversations without a folder are listed. */
  freeRoot?: string;
}

/** Whether the list shows a conversation of this scope. */
export function keepInScope(scope: string | undefined, { here, freeRoot }: ScopeView): boolean {
  if (scope === undefined || scope === FREE_SCOPE) return freeRoot === undefined || here === freeRoot;
  return scope === here;
}
