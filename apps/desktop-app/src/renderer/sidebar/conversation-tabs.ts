/** The conversations opened since the page was loaded. Immutable: every change returns a new state. */
export interface ConversationTabsState {
  readonly openIds: readonly string[];
  /** The tab last made active. */
  readonly activeId: string | undefined;
}

export const EMPTY_TABS: ConversationTabsState = { openIds: [], activeId: undefined };

export function openTab(state: ConversationTabsState, id: string): ConversationTabsState {
  if (state.activeId === id) return state;
  const openIds = state.openIds.includes(id) ? state.openIds : [...state.openIds, id];
  return { openIds, activeId: id };
}

/** Closes the tab. If it was active, the next tab becomes active, or the previous one if there is no next. */
export function closeTab(state: ConversationTabsState, id: string): ConversationTabsState {
  const index = state.openIds.indexOf(id);
  if (index < 0) return state;
  const openIds = state.openIds.filter((openId) => openId !== id);
  return { openIds, activeId: id === state.activeId ? (openIds[index] ?? openIds.at(-1)) : state.activeId };
}

/** Drops the tabs of conversations that are no longer listed. */
export function retainExisting(
  state: ConversationTabsState,
  listedIds: readonly string[],
): ConversationTabsState {
  const openIds = state.openIds.filter((id) => listedIds.includes(id));
  if (openIds.length === state.openIds.length) return state;
  const isActiveListed = state.activeId !== undefined && openIds.includes(state.activeId);
  return { openIds, activeId: isActiveListed ? state.activeId : openIds.at(-1) };
}

/** Returns the tab that is `step` positions after the active one, continuing at the other end. */
export function cycle({ openIds, activeId }: ConversationTabsState, step: number): string | undefined {
  const index = activeId === undefined ? -1 : openIds.indexOf(activeId);
  return index < 0 ? openIds[0] : openIds.at((index + step) % openIds.length);
}
