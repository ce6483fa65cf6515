import { expect, test } from 'vitest';
import { createTestPage, install } from '../testing/test-page';
import { coerceTodos } from './todo-panel';

const done = { content: 'Draw', status: 'completed' };
const doing = { content: 'Add a timer', activeForm: 'Adding a timer', status: 'in_progress' };

test('the panel counts the tasks, names the current one, and disappears with the conversation', () => {
  const page = createTestPage();
  const { renderTodos } = install(page, 'todos');
  const { todosPanel, todosPanelHeader, todosPanelList } = page.el;
  renderTodos(coerceTodos({ todos: [done, { ...done, content: '<b>' }, doing] }));
  expect([todosPanel.hidden, todosPanelHeader.textContent]).toEqual([
    false,
    'Tasks (2 done · 1 in progress)',
  ]);
  expect([...todosPanelList.children].map(({ textContent }) => textContent)).toEqual([
    '✓Draw',
    '✓<b>',
    '●Adding a timer',
  ]);
  page.tell('columnCleared');
  expect([todosPanel.hidden, todosPanelList.childElementCount]).toEqual([true, 0]);
});

test.each([
  [undefined, undefined],
  [{ todos: 'Draw' }, undefined],
  [{ todos: [done, { ...done, status: 'toString' }] }, undefined],
  [{ todos: [{ status: 'pending' }] }, undefined],
  [{ todos: [] }, []],
  [{ todos: [{ ...done, activeForm: '', id: 7 }] }, [done]],
])('accepts only a valid task list from the agent: %j', (input, expected) => {
  expect(coerceTodos(input)).toEqual(expected);
});
