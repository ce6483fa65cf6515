import type { PermissionsState } from '@zolt/agent-runtime/protocol/cards';
import type { ActiveMissionView } from '@zolt/agent-runtime/protocol/learning';
import { afterEach, expect, test, vi } from 'vitest';
import { createTestPage, install } from '../testing/test-page';

afterEach(() => localStorage.clear());

const GAME: PermissionsState = { project: '/game', mode: 'ask', allowRules: [] };

function setUp(permissions = GAME) {
  let answer = permissions;
  const page = createTestPage({
    zolt: { getPermissions: vi.fn(async () => answer), setPermissions: vi.fn(async () => answer) },
  });
  page.el.chatScreen.hidden = false;
  const state = install(page, 'composerState');
  const { composerSettingsBtn: button, composerSettingsMenu: menu, planFlag } = page.el;
  const item = (name: string) => {
    const found = [...menu.querySelectorAll<HTMLElement>('[role^="menuitem"]')].find((candidate) =>
      candidate.matches(name),
    );
    if (!found) throw new Error(`no item ${name}`);
    return found;
  };
  const answerWith = (next: PermissionsState) => {
    answer = next;
  };
  return { page, state, button, menu, planFlag, item, answerWith };
}

test('replaces an unknown stored effort with the medium one', () => {
  localStorage.setItem('zolt-reasoning-effort', 'enormous');
  const { state, item } = setUp();
  expect([state.currentEffort, localStorage.getItem('zolt-reasoning-effort')]).toEqual(['medium', 'medium']);
  item('[data-effort="high"]').click();
  expect([state.currentEffort, localStorage.getItem('zolt-reasoning-effort')]).toEqual(['high', 'high']);
  expect(item('[data-effort="high"]').ariaChecked).toBe('true');
});

test('without a project there are no permissions to choose', async () => {
  const { page, button, menu, item } = setUp({ project: '', mode: 'ask', allowRules: [] });
  button.click();
  await vi.waitFor(() => expect(button.title).toBe('Open a project to set permissions'));
  item('[data-perm="auto"]').click();
  expect(page.zolt.setPermissions).not.toHaveBeenCalled();
  expect(menu.querySelector<HTMLElement>('[data-perm-note]')?.hidden).toBe(false);
});

test('the menu says what a running mission allows regardless of the chosen permissions', async () => {
  const { page, button, menu } = setUp();
  const note = menu.querySelector<HTMLElement>('[data-perm-note]');
  vi.mocked(page.zolt.learningGetActive).mockResolvedValue({ autonomyLevel: 'A3' } as ActiveMissionView);
  button.click();
  await vi.waitFor(() => expect(note?.hidden).toBe(false));
  expect(note?.textContent).toMatch(/^In this mission, the agent writes files without asking/);
  vi.mocked(page.zolt.learningGetActive).mockResolvedValue(null);
  button.click();
  button.click();
  await vi.waitFor(() => expect(note?.hidden).toBe(true));
});

test('the menu shows and clears the project’s rules, and marks a mode that asks less often', async () => {
  const rules = [{ toolName: 'workspace_edit' }];
  const { page, button, item, answerWith } = setUp({ ...GAME, mode: 'auto', allowRules: rules });
  button.dispatchEvent(new KeyboardEvent('keydown', { key: 'ArrowDown' }));
  expect(document.activeElement).toBe(item('[data-effort="low"]'));
  await vi.waitFor(() => expect(item('[data-clear-rules]').hidden).toBe(false));
  expect(item('[data-clear-rules]').textContent).toContain('1 remembered rule(s)');
  expect(button.ariaLabel).toBe('Composer settings — permissions: Auto edits + commands');

  answerWith(GAME);
  item('[data-clear-rules]').click();
  expect(page.zolt.setPermissions).toHaveBeenCalledWith({ action: 'clear' });
  await vi.waitFor(() => expect(item('[data-perm="ask"]').ariaChecked).toBe('true'));
  expect(item('[data-clear-rules]').hidden).toBe(true);
});

test('ignores a late answer about the permissions of the previous folder', async () => {
  const { page, state, item } = setUp();
  let answerLate = (_state: PermissionsState) => {};
  vi.mocked(page.zolt.getPermissions).mockReturnValueOnce(
    new Promise((resolve) => {
      answerLate = resolve;
    }),
  );
  state.refreshPermissions();
  state.refreshPermissions();
  await vi.waitFor(() => expect(item('[data-perm="auto"]').ariaDisabled).toBe('false'));
  answerLate({ ...GAME, mode: 'auto' });
  await new Promise((resolve) => setTimeout(resolve));
  expect(item('[data-perm="ask"]').ariaChecked).toBe('true');
});

test('while the conversation is in plan mode, only its plan card can end that mode', () => {
  const plans = { workflowPlanMode: false };
  const { page, state, planFlag, item } = setUp();
  Object.defineProperty(page, 'plans', { value: plans });
  item('[data-plan]').click();
  expect([state.planModePreference, planFlag.hidden]).toEqual([true, false]);
  planFlag.click();
  expect([state.planModePreference, planFlag.hidden]).toEqual([false, true]);

  plans.workflowPlanMode = true;
  page.tell('planModeChanged');
  planFlag.click();
  item('[data-plan]').click();
  expect([planFlag.hidden, planFlag.ariaDisabled, item('[data-plan]').ariaChecked]).toEqual([
    false,
    'true',
    'true',
  ]);
  expect(state.planModePreference).toBe(false);
  expect(planFlag.title).toContain('it turns off once you answer');
  state.setPlanMode(true);
  expect(planFlag.title).toContain('you can turn it off once'); // the student's own choice outlasts the plan
});
