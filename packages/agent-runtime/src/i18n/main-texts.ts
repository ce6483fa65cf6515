import { type CatalogueKey, translate } from './catalog';

let mainLocale: 'ko' | 'en' = 'ko';

/** Sets the language of the main process's own texts: menu, native dialogs, sign-in page. */
export function setMainLocale(locale: string): void {
  mainLocale = locale === 'en' ? 'en' : 'ko';
}

/** Call this when the app starts, before the student's own choice of language is known. */
export function followSystemLocale(systemLocale: string): void {
  setMainLocale(systemLocale.toLowerCase().startsWith('ko') ? 'ko' : 'en');
}

export function getMainLocale(): 'ko' | 'en' {
  return mainLocale;
}

/** Returns a text in the current language of the main process. */
export function mt(key: CatalogueKey, params?: Readonly<Record<string, string | number>>): string {
  return translate(mainLocale, key, params);
}
