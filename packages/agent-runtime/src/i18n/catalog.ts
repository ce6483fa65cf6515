import { cardTexts } from './cards';
import { composerTexts } from './composer';
import { conversationTexts } from './conversation';
import { desktopTexts } from './desktop';
import { failureTexts } from './failures';
import { projectTexts } from './projects';
import { settingsTexts } from './settings';
import { shippedSkillTexts } from './shipped-skills';
import { sidebarTexts } from './sidebar';
import { workbenchTexts } from './workbench';

/** One text in both languages. `{name}` is a placeholder for the parameter `name`. */
export interface CatalogueEntry {
  readonly ko: string;
  readonly en: string;
}

/** Texts of the window, the menu and the dialogs. The learning views define their own texts. */
export const messages = {
  ...conversationTexts,
  ...cardTexts,
  ...composerTexts,
  ...projectTexts,
  ...shippedSkillTexts,
  ...sidebarTexts,
  ...workbenchTexts,
  ...settingsTexts,
  ...desktopTexts,
  ...failureTexts,
} satisfies Record<string, CatalogueEntry>;

export type CatalogueKey = keyof typeof messages;

/**
 * Returns the English text for the locale "en", otherwise the Korean text. Returns an unknown key as it is, and leaves
 * placeholders without a value in the text.
 */
export function translate(
  locale: string,
  key: CatalogueKey,
  params: Readonly<Record<string, string | number>> = {},
): string {
  const entry: CatalogueEntry | undefined = Object.hasOwn(messages, key) ? messages[key] : undefined;
  let text = entry ? (locale === 'en' ? entry.en : entry.ko) : key;
  for (const [name, value] of Object.entries(params)) {
    // English texts are written in the plural: for 1, "{n} steps" becomes "{n} step".
    if (value === 1) text = text.replace(new RegExp(`(\\{${name}\\} (?:more )?[a-z]{3,})s\\b`), '$1');
    // A function, because patterns such as "$&" would be expanded in a replacement string.
    text = text.replaceAll(`{${name}}`, () => String(value));
  }
  return text;
}
