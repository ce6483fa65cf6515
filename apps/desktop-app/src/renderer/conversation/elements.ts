import type { Find } from '../elements';

export const conversationElements = (find: Find) => ({
  chatColumn: find('chat-column', HTMLElement),
  todosPanel: find('todos-panel', HTMLElement),
  todosPanelHeader: find('todos-panel-header', HTMLElement),
  todosPanelList: find('todos-panel-list', HTMLElement),
  messages: find('messages', HTMLElement),
  emptyState: find('empty-state', HTMLElement),
  jumpLatest: find('jump-latest', HTMLButtonElement),
  turnStatus: find('turn-status', HTMLElement),
  turnStatusText: find('turn-status-text', HTMLElement),
  turnStatusElapsed: find('turn-status-elapsed', HTMLElement),
  turnStatusDetails: find('turn-status-details', HTMLButtonElement),
  turnStatusStop: find('turn-status-stop', HTMLButtonElement),
});
