import type { OfficeStatus } from '@zolt/agent-runtime/protocol/app';
import { afterEach, expect, test, vi } from 'vitest';
import type { Bridge } from '../../window-bridge/bridge';
import { createTestPage, install } from '../testing/test-page';

afterEach(() => localStorage.clear());

function setUp(zolt: Partial<Bridge>) {
  const page = createTestPage({ zolt, session: { signedIn: false }, theme: { themePref: 'dark' } });
  for (const name of ['composerState', 'settings', 'usage', 'feedback'] as const) install(page, name);
  page.settings.openSettingsDialog();
  const { el } = page;
  const pressed = (row: HTMLElement) =>
    row.querySelector<HTMLElement>('[aria-pressed="true"]')?.dataset.value;
  const press = (row: HTMLElement, value: string) =>
    row.querySelector<HTMLElement>(`[data-value="${value}"]`)?.click();
  return { page, el, pressed, press };
}

test('the dialog shows the current settings, and a click changes them', async () => {
  const { page, el, pressed, press } = setUp({
    getOpenAtLogin: async () => true,
    setOpenAtLogin: vi.fn().mockRejectedValueOnce(new Error()).mockResolvedValue(false),
  });
  expect(document.activeElement).toBe(el.settingsClose);
  await vi.waitFor(() => expect(pressed(el.settingsAutoStart)).toBe('on'));
  expect([pressed(el.settingsEffort), pressed(el.settingsTheme), pressed(el.settingsLang)]).toEqual([
    'medium',
    'dark',
    'system',
  ]);
  press(el.settingsEffort, 'high');
  press(el.settingsTheme, 'light');
  expect([pressed(el.settingsEffort), localStorage.getItem('zolt-reasoning-effort')]).toEqual([
    'high',
    'high',
  ]);
  expect(page.theme.setThemePref).toHaveBeenCalledWith('light');
  press(el.settingsAutoStart, 'off');
  press(el.settingsAutoStart, 'off');
  await vi.waitFor(() => expect(pressed(el.settingsAutoStart)).toBe('off'));
});

test('the dialog shows the usage and connected services, and says if one is unavailable', async () => {
  const { el } = setUp({
    getUsage: async () => ({ used: 90_000, cap: 100_000, unlimited: false, remaining: 10_000 }),
    getOfficeStatus: vi.fn().mockRejectedValue(new Error()),
    getMcpStatus: async () => ({
      configPath: '/mcp.json',
      tools: 3,
      servers: [
        { name: 'maps', tools: 3, failed: false },
        { name: 'mail', tools: 0, failed: true },
      ],
      warnings: ['mail: no answer'],
    }),
  });
  await vi.waitFor(() => expect(el.settingsUsage.textContent).toBe('90%'));
  expect(el.settingsOffice.textContent).toBe('Unavailable — ?');
  expect([el.settingsMcpItem.hidden, el.settingsMcp.textContent]).toEqual([
    false,
    '1 server(s) not answering · 3 tool(s)',
  ]);
  expect(el.settingsMcpItem.title).toBe('Config file: /mcp.json\n· maps: 3\n· mail: 0\nmail: no answer');
  expect([el.usageWarning.textContent, el.usageMiniFill.dataset.level]).toEqual(['10 credits left', 'warn']);
});

test('a late answer does not replace a newer one', async () => {
  const answers: ((status: OfficeStatus) => void)[] = [];
  const { page, el } = setUp({ getOfficeStatus: () => new Promise((resolve) => answers.push(resolve)) });
  page.usage.syncUsage();
  answers[1]?.({ state: 'open', port: 2 });
  answers[0]?.({ state: 'open', port: 1 });
  await vi.waitFor(() => expect(el.settingsOffice.textContent).toBe('Ready (127.0.0.1:2)'));
});

test('feedback is kept until it has been sent', async () => {
  const submitFeedback = vi
    .fn<Bridge['submitFeedback']>()
    .mockResolvedValueOnce({ ok: false, stored: false, notified: false, error: 'http_401' })
    .mockResolvedValue({ ok: true, stored: true, notified: true });
  const { el } = setUp({ submitFeedback });
  const { settingsFeedback: box, settingsFeedbackStatus: status } = el;
  const send = () =>
    box.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', ctrlKey: true, cancelable: true }));
  box.value = '  ';
  send();
  expect([status.textContent, document.activeElement]).toEqual(['Please enter a message.', box]);
  box.value = ' More cats ';
  send();
  await vi.waitFor(() => expect(status.textContent).toBe('Please sign in again, then send.'));
  expect(box.value).toBe(' More cats ');
  send();
  await vi.waitFor(() => expect(status.textContent).toContain('Thanks'));
  expect([box.value, submitFeedback.mock.calls]).toEqual(['', [['More cats'], ['More cats']]]);
});

test('unsent feedback survives a reload, but not signing out', () => {
  const { settingsFeedback: first } = setUp({}).el;
  first.value = 'More cats';
  first.dispatchEvent(new InputEvent('input'));
  const { page, el } = setUp({});
  expect(el.settingsFeedback.value).toBe('More cats');
  page.tell('signInChanged'); // the student has signed out
  expect([el.settingsFeedback.value, setUp({}).el.settingsFeedback.value]).toEqual(['', '']);
});
