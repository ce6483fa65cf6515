/*
 * Works out what to show for a skill from its library entry and a built-in table of shipped
 * skills. Title, tagline, description and advice go through the same choice between the entry's
 * own text and the translated one, while icon and category are accepted only if they are known
 * here. What is still missing falls back to the skill's name, the first sentence of its
 * description or a default icon.
 */
import { type CatalogueKey, translate } from '@zolt/agent-runtime/i18n/catalog';
import type { SkillLibraryEntry } from '@zolt/agent-runtime/protocol/skills';
import browser from 'lucide-static/icons/app-window.svg';
import chart from 'lucide-static/icons/chart-column.svg';
import pen from 'lucide-static/icons/file-pen-line.svg';
import flask from 'lucide-static/icons/flask-conical.svg';
import cards from 'lucide-static/icons/gallery-vertical-end.svg';
import image from 'lucide-static/icons/image.svg';
import plug from 'lucide-static/icons/plug.svg';
import deck from 'lucide-static/icons/presentation.svg';
import route from 'lucide-static/icons/route.svg';
import spark from 'lucide-static/icons/sparkles.svg';
import video from 'lucide-static/icons/square-play.svg';
import type { Translate } from '../page';

export interface SkillDisplay {
  title: string;
  tagline: string;
  description: string;
  /**
   * Empty if the skill gives no such advice; the card then omits that section.
   */
  whenToUse: string;
  iconKey: string;
  category?: SkillCategory;
}

/**
 * Derived from CATEGORIES, so a new category is added there. The card also needs a skill.category
 * text for it.
 */
export type SkillCategory = (typeof CATEGORIES)[number];

export const CATEGORIES = ['make', 'learn', 'connect'] as const;

/**
 * These keys are also the icon names that an entry may use, so renaming one affects entries as
 * well as the table below.
 */
export const SKILL_ICONS: ReadonlyMap<string, string> = new Map(
  Object.entries({ plug, image, deck, cards, chart, pen, route, browser, video, flask, spark }),
);

/**
 * Has to be a key of SKILL_ICONS, or skills without a known icon would get an empty tile.
 */
const FALLBACK_ICON = 'spark';

/** Text key, icon and category of each shipped skill. The marketplace lists skills without title, icon and category. */
const SHIPPED = new Map(
  (
    [
      ['zolt-platform', 'zoltPlatform', 'plug', 'connect'],
      ['zolt-project', 'zoltProject', 'flask', 'learn'],
      ['image', 'image', 'image', 'make'],
      ['ppt', 'ppt', 'deck', 'make'],
      ['card-news', 'cardNews', 'cards', 'make'],
      ['data-inquiry', 'dataInquiry', 'chart', 'learn'],
      ['career-story', 'careerStory', 'pen', 'learn'],
      ['career-portfolio', 'careerPortfolio', 'route', 'learn'],
      ['portfolio-web', 'portfolioWeb', 'browser', 'make'],
      ['avatar-video', 'avatarVideo', 'video', 'make'],
    ] as const
  ).map(([name, key, iconKey, category]) => [name as string, { key, iconKey, category }]),
);

const ABBREVIATIONS = ['e.g.', 'i.e.', 'vs.', 'cf.', 'etc.', 'Mr.', 'Ms.', 'Dr.'];
/** A shorter sentence is only a greeting, such as "Hi!". */
const MIN_SENTENCE = 6;

export function resolveSkillDisplay(t: Translate, entry: SkillLibraryEntry): SkillDisplay {
  const { name, description, whenToUse = '', icon = '' } = entry;
  const shipped = SHIPPED.get(name);
  // An unknown category in the entry is ignored in favour of the shipped one. If there is none
  // either, the property is left out of the result.
  const category = CATEGORIES.find((known) => known === entry.category) ?? shipped?.category;
  // For a skill that is not shipped, this gives just its own trimmed text, or undefined if it has
  // none.
  const say = (own: string | undefined, part: 'title' | 'tagline' | 'about' | 'whenToUse') =>
    shipped ? translateShipped(t, own, `shippedSkill.${shipped.key}.${part}`) : own?.trim();
  return {
    title: say(entry.title, 'title') || name,
    tagline: say(entry.tagline, 'tagline') || firstSentence(description),
    description: say(description, 'about') ?? '',
    whenToUse: say(whenToUse, 'whenToUse') ?? '',
    iconKey: SKILL_ICONS.has(icon) ? icon : (shipped?.iconKey ?? FALLBACK_ICON),
    ...(category && { category }),
  };
}

/** Translates the Korean text of a shipped skill. If the student has changed the text, it stays as it is. */
function translateShipped(t: Translate, own: string | undefined, key: CatalogueKey): string {
  const text = own?.trim();
  // Text equal to the Korean catalogue entry counts as unchanged and is shown in the current
  // language. Missing or blank text is replaced in the same way.
  return text && text !== translate('ko', key) ? text : t(key);
}

export function firstSentence(text: string): string {
  const whole = text.trim();
  // Every candidate starts at the beginning of the text and ends at a later mark. "Hi! Draws a map
  // of your way. It takes a while." yields "Hi!", then "Hi! Draws a map of your way.", then the
  // whole text. The mark must be followed by a space or the end, so "1.2" does not split.
  const sentences = [...whole.matchAll(/[.!?](?=\s|$)/g)].map(({ index }) => whole.slice(0, index + 1));
  // "Hi!" has three characters and fails the minimum of six, and a candidate ending in "e.g." is
  // passed over for the next longer one.
  const isComplete = (sentence: string) =>
    sentence.length >= MIN_SENTENCE && !ABBREVIATIONS.some((short) => sentence.endsWith(short));
  // Without a complete sentence, the whole trimmed text is returned, which may be empty.
  return sentences.find(isComplete) ?? whole;
}
