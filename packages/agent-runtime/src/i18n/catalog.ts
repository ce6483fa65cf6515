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

/** One text in both languages. A "{name}" in it is filled by the parameter of that name. */
export interface CatalogueEntry {
  readonly ko: string;
  readonly en: string;
}

/** Every text of the app's window, menu and dialogs; the learning views keep their own. */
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
 * Any locale but "en" reads Korean; an unknown key shows as itself, a placeholder without a value stays. An English
 * text is written for many, "{n} steps", and loses that "s" for one.
 */
export function translate(
  locale: string,
  key: CatalogueKey,
  params: Readonly<Record<string, string | number>> = {},
): string {
  const entry: CatalogueEntry | undefined = Object.hasOwn(messages, key) ? messages[key] : undefined;
  let text = entry ? (locale === 'en' ? entry.en : entry.ko) : key;
  for (const [name, value] of Object.entries(params)) {
    if (value === 1) text = text.replace(new RegExp(`(\\{${name}\\} (?:more )?[a-z]{3,})s\\b`), '$1');
    // A replacement function, because "$&" and its like would be expanded in a replacement text.
    text = text.replaceAll(`{${name}}`, () => String(value));
  }
  return text;
}
