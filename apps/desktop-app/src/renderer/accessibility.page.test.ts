import axe from 'axe-core';
import { afterAll, beforeEach, expect, test } from 'vitest';
import { applyDomI18n } from './page-i18n';
import { createTestPage } from './testing/test-page';
import { drawIcons } from './widgets/icons';
import './styles/index.css';

beforeEach(() => {
  createTestPage();
  applyDomI18n();
  drawIcons();
});
afterAll(() => document.documentElement.classList.remove('theme-light'));

const THEMES = ['dark', 'light'] as const;
const SELECTORS = ['#sign-in-screen', '#chat-screen', ...dialogIds()];

test.each(THEMES.flatMap((theme) => SELECTORS.map((selector) => [selector, theme] as const)))(
  'every control in %s has a name, and every text has enough contrast: %s theme',
  async (selector, theme) => {
    document.documentElement.classList.toggle('theme-light', theme === 'light');
    const shown = document.querySelector<HTMLElement>(selector);
    if (shown instanceof HTMLDialogElement) shown.showModal();
    for (const part of [shown, ...(shown?.querySelectorAll<HTMLElement>('[hidden]') ?? [])]) {
      if (part) part.hidden = false;
    }
    const { violations } = await axe.run(selector, { runOnly: ['wcag2a', 'wcag2aa'] });
    expect(violations.flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html}`))).toEqual([]);
  },
);

function dialogIds(): string[] {
  createTestPage();
  return [...document.querySelectorAll('dialog')].map(({ id }) => `#${id}`);
}
