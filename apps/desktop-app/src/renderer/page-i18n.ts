import { type CatalogueKey, translate } from '@zolt/agent-runtime/i18n/catalog';
import { readStored, writeStored } from './page-storage';

export type Locale = 'ko' | 'en';
export type LangPref = Locale | 'system';

const LANG_KEY = 'zolt-lang';

/** Fixed until the page is reloaded: texts that are already rendered would keep the old language. */
const locale = resolveLocale(readLangPref());

/** The text in the page's language. */
export function t(key: CatalogueKey, params?: Readonly<Record<string, string | number>>): string {
  return translate(locale, key, params);
}

export function getLocale(): Locale {
  return locale;
}

export function readLangPref(): LangPref {
  const stored = readStored(LANG_KEY);
  return stored === 'ko' || stored === 'en' ? stored : 'system';
}

export function writeLangPref(pref: LangPref): void {
  writeStored(LANG_KEY, pref);
}

export function resolveLocale(pref: LangPref): Locale {
  return pref === 'system' ? detectSystemLocale() : pref;
}

export function detectSystemLocale(): Locale {
  return navigator.language?.toLowerCase().startsWith('ko') ? 'ko' : 'en';
}

/** Fills in the texts whose catalogue keys are in the markup, such as `data-i18n="code.copy"`. */
export function applyDomI18n(root: ParentNode = document): void {
  for (const element of root.querySelectorAll<HTMLElement>('[data-i18n]')) {
    const key = element.dataset.i18n as CatalogueKey | undefined;
    if (key) element.textContent = t(key);
  }
  for (const attribute of ['title', 'placeholder', 'aria-label']) {
    for (const element of root.querySelectorAll(`[data-i18n-${attribute}]`)) {
      const key = element.getAttribute(`data-i18n-${attribute}`) as CatalogueKey | null;
      if (key) element.setAttribute(attribute, t(key));
    }
  }
}
