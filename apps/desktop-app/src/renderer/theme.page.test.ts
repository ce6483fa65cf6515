import { afterEach, expect, test, vi } from 'vitest';
import { followTheme, readThemePref, showTheme } from './theme';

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

test('the page and its window follow the system while that is the choice', () => {
  localStorage.setItem('zolt-theme', 'system');
  const change = systemTheme(false);
  const setTheme = vi.fn();
  followTheme({ setTheme });
  expect(isLight()).toBe(false);
  change(true);
  expect(isLight()).toBe(true);
  expect(setTheme).toHaveBeenLastCalledWith('system');
});
