import { messages } from '@zolt/agent-runtime/i18n/catalog';
import { afterEach, expect, test, vi } from 'vitest';
import markup from './index.html?raw';
import { applyDomI18n, readLangPref, resolveLocale, t } from './page-i18n';

afterEach(() => {
  vi.restoreAllMocks();
  localStorage.clear();
});

test.each([
  ['ko', 'en-GB', 'ko'],
  ['en', 'ko-KR', 'en'],
  ['system', 'ko-KR', 'ko'],
  ['fr', 'KO', 'ko'],
  [undefined, 'ja', 'en'],
  [undefined, '', 'en'],
])('the language setting %s on a system in "%s" gives %s', (stored, system, expected) => {
  if (stored) localStorage.setItem('zolt-lang', stored);
  vi.spyOn(navigator, 'language', 'get').mockReturnValue(system);
  expect(resolveLocale(readLangPref())).toBe(expected);
});

test('fills in the texts and attributes whose keys are in the markup', () => {
  document.body.innerHTML = `
    <button data-i18n="code.copy" data-i18n-title="code.copied" data-i18n-aria-label="code.copied">?</button>
    <input data-i18n-placeholder="code.copy" />`;
  applyDomI18n();
  const button = document.querySelector('button');
  expect([
    button?.textContent,
    button?.title,
    button?.ariaLabel,
    document.querySelector('input')?.placeholder,
  ]).toEqual([t('code.copy'), t('code.copied'), t('code.copied'), t('code.copy')]);
});

test('the catalogue has every key that the page’s markup uses', () => {
  const keys = [...markup.matchAll(/data-i18n[\w-]*="([^"]*)"/g)].map(([, key]) => key);
  expect(keys.length).toBeGreaterThan(0);
  expect(keys.filter((key) => !Object.hasOwn(messages, key ?? ''))).toEqual([]);
});
