import type { Bridge } from '../window-bridge/bridge';
import { readStored } from './page-storage';

export type ThemePref = 'dark' | 'light' | 'system';

const THEME_KEY = 'zolt-theme';
const SYSTEM_IS_LIGHT = '(prefers-color-scheme: light)';

export function readThemePref(): ThemePref {
  const stored = readStored(THEME_KEY);
  return stored === 'light' || stored === 'system' ? stored : 'dark';
}

/** The page is dark unless its root carries the light theme's mark. */
export function showTheme(pref: ThemePref): void {
  const isLight = pref === 'light' || (pref === 'system' && matchMedia(SYSTEM_IS_LIGHT).matches);
  document.documentElement.classList.toggle('theme-light', isLight);
}

/** Tells the window, which colours its own frame, and keeps up with the system's theme. */
export function followTheme(zolt: Pick<Bridge, 'setTheme'>): void {
  const pref = readThemePref();
  const apply = () => {
    showTheme(pref);
    zolt.setTheme(pref);
  };
  apply();
  if (pref === 'system') matchMedia(SYSTEM_IS_LIGHT).addEventListener('change', apply);
}
