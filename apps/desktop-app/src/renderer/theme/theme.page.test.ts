import { afterEach, expect, test, vi } from 'vitest';
import { createTestPage, install } from '../testing/test-page';
import { readThemePref, showTheme } from './theme';

afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
});

/** A system whose theme changes when the test says so. */
function systemTheme(isLight: boolean) {
  const query = Object.assign(new EventTarget(), { matches: isLight });
  vi.spyOn(window, 'matchMedia').mockReturnValue(query as unknown as MediaQueryList);
  return (nowLight: boolean) => {
    query.matches = nowLight;
    query.dispatchEvent(new Event('change'));
  };
}

const isLight = () => document.documentElement.classList.contains('theme-light');

test.each([
  [undefined, true, false],
  ['sepia', true, false],
  ['dark', true, false],
  ['light', false, true],
  ['system', true, true],
  ['system', false, false],
])('the stored theme %s on a system whose light theme is %s', (stored, system, expected) => {
  if (stored) localStorage.setItem('zolt-theme', stored);
  systemTheme(system);
  showTheme(readThemePref());
  expect(isLight()).toBe(expected);
});

test('a choice counts at once and stays; "system" goes on following the system', () => {
  const change = systemTheme(false);
  const page = createTestPage();
  const theme = install(page, 'theme');
  expect(page.zolt.setTheme).toHaveBeenLastCalledWith('dark');
  theme.setThemePref('system');
  expect([isLight(), readThemePref()]).toEqual([false, 'system']);
  change(true);
  expect(isLight()).toBe(true);
  theme.setThemePref('dark');
  change(true);
  expect(isLight()).toBe(false);
  expect(page.zolt.setTheme).toHaveBeenLastCalledWith('dark');
});
