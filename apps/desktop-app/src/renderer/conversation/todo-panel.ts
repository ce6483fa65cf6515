import { isRecord } from '@zolt/agent-protocol/records';
import type { PageBase, PageModule } from '../page';
import { createPart } from '../widgets/dom';

/** The agent's latest task list, above the conversation. */
export interface TodoPanel {
  /** Hides the panel if there are no items. */
  renderTodos(todos: readonly TodoItem[] | undefined): void;
}

export interface TodoItem {
  content: string;
  status: TodoStatus;
  /** The item's text while the agent works on it, such as "Adding a timer". */
  activeForm?: string;
}

type TodoStatus = keyof typeof SIGNS;

const SIGNS = { completed: '✓', in_progress: '●', pending: '○' };
const COUNTS = [
  ['completed', 'todos.completed'],
  ['in_progress', 'todos.inProgress'],
  ['pending', 'todos.pending'],
] as const;

export function createTodoPanel({ t, el }: PageBase): PageModule<TodoPanel> {
  const { todosPanel, todosPanelHeader, todosPanelList } = el;

  function renderTodos(todos: readonly TodoItem[] = []): void {
    const parts = COUNTS.flatMap(([status, key]) => {
      const n = todos.filter((todo) => todo.status === status).length;
      return n > 0 ? [t(key, { n })] : [];
    });
    todosPanelHeader.textContent = t('todos.headerCount', { parts: parts.join(' · ') });
    todosPanelList.replaceChildren(...todos.map(createItem));
    todosPanel.hidden = todos.length === 0;
    todosPanelList.querySelector('[data-status="in_progress"]')?.scrollIntoView({ block: 'nearest' });
  }

  return { verbs: { renderTodos }, columnCleared: () => renderTodos() };
}

function createItem({ content, status, activeForm }: TodoItem): HTMLElement {
  const sign = createPart('span', 'todo-sign', SIGNS[status]);
  sign.ariaHidden = 'true';
  const item = createPart('li', 'todo');
  item.dataset.status = status;
  item.append(sign, createPart('span', 'todo-text', (status === 'in_progress' && activeForm) || content));
  return item;
}

/** Returns the agent's task list, or undefined if any part of it is invalid. */
export function coerceTodos(input: unknown): TodoItem[] | undefined {
  if (!isRecord(input) || !Array.isArray(input.todos)) return undefined;
  const todos = input.todos.map(coerceTodo);
  return todos.every((todo) => todo !== undefined) ? todos : undefined;
}

function coerceTodo(given: unknown): TodoItem | undefined {
  if (!isRecord(given)) return undefined;
  const { content, status, activeForm } = given;
  if (typeof content !== 'string' || !isStatus(status)) return undefined;
  return { content, status, ...(typeof activeForm === 'string' && activeForm && { activeForm }) };
}

const isStatus = (value: unknown): value is TodoStatus =>
  typeof value === 'string' && Object.hasOwn(SIGNS, value);
