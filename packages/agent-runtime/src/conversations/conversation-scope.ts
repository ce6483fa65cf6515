/** Scope of a conversation without a folder. The leading space keeps it from being a folder's path. */
export const FREE_SCOPE = ' free';

/** What decides which conversations the list shows. */
export interface ScopeView {
  /** The open folder. */
  here: string;
  /** The only folder that lists conversations without a folder. If undefined, every folder lists them. */
  freeRoot?: string;
}

/** Whether the list shows a conversation of this scope. */
export function keepInScope(scope: string | undefined, { here, freeRoot }: ScopeView): boolean {
  if (scope === undefined || scope === FREE_SCOPE) return freeRoot === undefined || here === freeRoot;
  return scope === here;
}
