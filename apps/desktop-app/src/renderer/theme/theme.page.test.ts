import { afterEach, expect, test, vi } from 'vitest';
import { createTestPage, install } from '../testing/test-page';
import { readThemePref, showTheme } from './theme';

afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
});

/** Mocks the system's theme. The returned function changes it. */
function mockSystemTheme(isLight: boolean) {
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
])(
  'the page uses the stored theme, and is dark by default: %s (light system: %s)',
  (stored, system, expected) => {
    if (stored) localStorage.setItem('zolt-theme', stored);
    mockSystemTheme(system);
    showTheme(readThemePref());
    expect(isLight()).toBe(expected);
  },
);

test('a choice applies at once and is stored, and "system" follows later changes of the system', () => {
  const change = mockSystemTheme(false);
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
