import axe from 'axe-core';
import { expect, test, vi } from 'vitest';
import { applyDomI18n } from '../page-i18n';
import { createTestPage, install } from '../testing/test-page';
import '../styles/index.css';

function setUp() {
  const page = createTestPage({ zolt: { sendMessage: vi.fn(() => new Promise<never>(() => {})) } });
  applyDomI18n();
  page.el.chatScreen.hidden = false;
  for (const name of ['composerState', 'slashMenu', 'composer'] as const) install(page, name);
  const { input, slashMenu, syncPushBtn, newConversationBtn } = page.el;
  const pressed = vi.fn();
  for (const button of [syncPushBtn, newConversationBtn]) {
    button.addEventListener('click', () => pressed(button.id));
  }
  const type = (text: string) => {
    input.value = text;
    input.dispatchEvent(new Event('input'));
  };
  const press = (key: string, isComposing = false) =>
    input.dispatchEvent(new KeyboardEvent('keydown', { key, isComposing, cancelable: true }));
  const names = () => [...slashMenu.querySelectorAll('.slash-name')].map((name) => name.textContent);
  return { page, input, menu: slashMenu, pressed, type, press, names };
}

test('the menu lists matching commands, and runs the one that is chosen with the keyboard', async () => {
  const { page, input, menu, pressed, type, press, names } = setUp();
  type('/');
  expect(names()).toHaveLength(12);
  const { violations } = await axe.run('#composer', { runOnly: ['wcag2a', 'wcag2aa'] });
  expect(violations.map(({ id, nodes }) => [id, nodes[0]?.html])).toEqual([]);

  type('/deploy'); // the label of the command
  expect(names()).toEqual(['/publish']);
  type('/ne');
  press('ArrowUp');
  expect(input.getAttribute('aria-activedescendant')).toBe('slash-option-1');
  press('ArrowDown', true); // ends a composition, so the input method sends the key again
  press('ArrowDown');
  press('Tab');
  expect([input.value, ...names()]).toEqual(['/new', '/new', '/new-project']);
  press('Enter');
  expect([input.value, menu.hidden]).toEqual(['', true]);
  expect(pressed.mock.calls).toEqual([['new-conversation-btn']]);
  expect(page.zolt.sendMessage).not.toHaveBeenCalled();

  type('/effort-high');
  menu.firstElementChild?.dispatchEvent(new MouseEvent('mousedown'));
  expect(page.composerState.currentEffort).toBe('high');
});

test('a disabled command does not run and stays in the box', () => {
  const { input, menu, pressed, type, press } = setUp();
  type('/push');
  expect(menu.firstElementChild?.ariaDisabled).toBe('true');
  press('Enter');
  press('Escape');
  press('Enter'); // sends the text, now that the menu is closed
  expect([input.value, menu.hidden]).toEqual(['/push', true]);
  expect(pressed).not.toHaveBeenCalled();
});

test('drops an unknown command, but sends a sentence that starts with a command', () => {
  const { page, input, menu, type, press } = setUp();
  type('/neww');
  expect(menu.hidden).toBe(true);
  press('Enter');
  expect(input.value).toBe('');
  type('/new is a command');
  press('Enter');
  expect(page.zolt.sendMessage).toHaveBeenCalledTimes(1);
});
