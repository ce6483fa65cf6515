import type { PageBase, PageModule } from '../page';
import { readStored, writeStored } from '../page-storage';

export type ThemePref = 'dark' | 'light' | 'system';

/** The colours of the page and of the window around it. */
export interface Theme {
  readonly themePref: ThemePref;
  setThemePref(pref: ThemePref): void;
}

const THEME_KEY = 'zolt-theme';
const SYSTEM_IS_LIGHT = '(prefers-color-scheme: light)';

export function createTheme({ zolt }: PageBase): PageModule<Theme> {
  let themePref = readThemePref();

  function applyTheme(): void {
    showTheme(themePref);
    zolt.setTheme(themePref);
  }

  return {
    verbs: {
      get themePref() {
        return themePref;
      },
      setThemePref(pref) {
        themePref = pref;
        writeStored(THEME_KEY, pref);
        applyTheme();
      },
    },
    start() {
      applyTheme();
      matchMedia(SYSTEM_IS_LIGHT).addEventListener('change', () => {
        if (themePref === 'system') applyTheme();
      });
    },
  };
}

export function readThemePref(): ThemePref {
  const stored = readStored(THEME_KEY);
  return stored === 'light' || stored === 'system' ? stored : 'dark';
}

/** The page is dark by default. Only the light theme has a class. */
export function showTheme(pref: ThemePref): void {
  const isLight = pref === 'light' || (pref === 'system' && matchMedia(SYSTEM_IS_LIGHT).matches);
  document.documentElement.classList.toggle('theme-light', isLight);
}
