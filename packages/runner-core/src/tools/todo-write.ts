import type { ConversationMessage } from '@zolt/agent-protocol/conversation';
import type { ToolOutcome } from '../engine-types';

export interface TodoItem {
  /** What is to be done, in the imperative. */
  content: string;
  status: TodoStatus;
  /** `content` in the progressive form, such as "Running tests". Shown while the item is in progress. */
  activeForm?: string;
}

export type TodoStatus = 'pending' | 'in_progress' | 'completed';

export const TODO_WRITE_TOOL_NAME = 'todo_write';

const STATUSES: readonly unknown[] = ['pending', 'in_progress', 'completed'] satisfies TodoStatus[];

/** Stores nothing: the app reads the list from the call itself, which stays in the conversation. */
export function executeTodoWrite(input: { todos: readonly TodoItem[] }): ToolOutcome {
  const { todos } = input;
  const text =
    todos.length === 0
      ? 'Cleared the todo list.'
      : `Noted: ${todos.length} todo${todos.length === 1 ? '' : 's'} (${countByStatus(todos)}).`;
  return { content: [{ type: 'text', text }], failed: false };
}

export function countByStatus(items: readonly TodoItem[]): string {
  const count = (status: TodoStatus) => items.filter((item) => item.status === status).length;
  return `${count('pending')} pending, ${count('in_progress')} in_progress, ${count('completed')} completed`;
}

/** Returns the newest valid to-do list of a conversation, even if that list is empty. */
export function extractLatestTodos(messages: readonly ConversationMessage[]): TodoItem[] | undefined {
  for (let index = messages.length - 1; index >= 0; index--) {
    const message = messages[index];
    if (message?.role !== 'assistant') continue;
    const call = message.content.findLast(
      (block) => block.type === 'tool_use' && block.name === TODO_WRITE_TOOL_NAME,
    );
    const todos = call?.type === 'tool_use' ? coerceTodos(call.input) : undefined;
    if (todos) return todos;
  }
  return undefined;
}

/** Returns the items of a to-do call, or undefined if one of them is invalid. */
export function coerceTodos(input: unknown): TodoItem[] | undefined {
  const todos = (input as { todos?: unknown } | null | undefined)?.todos;
  if (!Array.isArray(todos) || !todos.every(isTodoItem)) return undefined;
  return todos.map(({ content, status, activeForm }) => ({
    content,
    status,
    ...(typeof activeForm === 'string' && activeForm && { activeForm }),
  }));
}

function isTodoItem(value: unknown): value is TodoItem {
  const item = value as Partial<TodoItem> | null | undefined;
  return typeof item?.content === 'string' && STATUSES.includes(item.status);
}
