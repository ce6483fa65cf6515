/*
 * Checks the answer to a to-do call, the validation of its raw input and the search for the
 * current list in a conversation. The three sample items cover each status once and serve as both
 * input and expected output.
 */
import type { ConversationMessage } from '@zolt/agent-protocol/conversation';
import { expect, it } from 'vitest';
import { coerceTodos, executeTodoWrite, extractLatestTodos, type TodoItem } from './todo-write';

const plan: TodoItem = { content: 'Plan', status: 'pending' };
const build: TodoItem = { content: 'Build', status: 'in_progress', activeForm: 'Building' };
const test: TodoItem = { content: 'Test', status: 'completed' };

it.each([
  { todos: [plan, build, test], text: 'Noted: 3 todos (1 pending, 1 in_progress, 1 completed).' },
  { todos: [plan], text: 'Noted: 1 todo (1 pending, 0 in_progress, 0 completed).' },
  { todos: [], text: 'Cleared the todo list.' },
])('answers "$text"', ({ todos, text }) => {
  expect(executeTodoWrite({ todos })).toEqual({ content: [{ type: 'text', text }], failed: false });
});

// An empty `activeForm` and unknown fields are dropped, but a single bad item makes the whole list
// undefined.
it.each([
  { input: { todos: [{ ...plan, activeForm: '', note: 'x' }, build] }, todos: [plan, build] },
  { input: { todos: [plan, { content: 'Rest', status: 'done' }] }, todos: undefined },
  { input: { todos: [plan, null] }, todos: undefined },
  { input: { todos: 'Plan' }, todos: undefined },
  { input: null, todos: undefined },
])('reads $input as $todos', ({ input, todos }) => {
  expect(coerceTodos(input)).toEqual(todos);
});

it('finds the newest valid list, but checks only the last call of each message', () => {
  // Builds one assistant message with a separate tool call for each given list.
  const writing = (...lists: unknown[]): ConversationMessage => ({
    role: 'assistant',
    content: lists.map((todos) => ({
      type: 'tool_use',
      toolUseId: 't',
      name: 'todo_write',
      input: { todos },
    })),
  });
  const invalid = [{ content: 'Plan', status: 'someday' }];

  // The newest message ends with an invalid call, so its earlier valid list is passed over and the
  // search moves on to the message before.
  expect(extractLatestTodos([writing([test]), writing([plan]), writing([build], invalid)])).toEqual([plan]);
  // An empty list is a valid result and must not fall through to the older plan.
  expect(extractLatestTodos([writing([plan]), writing([])])).toEqual([]);
  expect(extractLatestTodos([writing(invalid)])).toBeUndefined();
});
