/*
 * Builds the card of one skill as a detached element. resolveSkillDisplay supplies the texts, icon
 * and category, and the caller's options decide on buttons, state text and whether the details
 * start open. The card keeps no record of the skill: clicks on its buttons go back to the caller
 * through onAction, and onToggle reports when the details open or close.
 */
import type { SkillLibraryEntry } from '@zolt/agent-runtime/protocol/skills';
import type { Translate } from '../page';
import { createButton, createPart } from '../widgets/dom';
import { resolveSkillDisplay, SKILL_ICONS } from './skill-display';

export type SkillAction = 'add' | 'update' | 'remove';

export interface SkillCardOptions {
  /** Shown instead of buttons, such as "Always on". */
  state?: string;
  /**
   * Buttons appear in this order. Including "remove" also lets a skill without a version be
   * labelled as a local copy.
   */
  actions: readonly SkillAction[];
  /**
   * Only the starting state; afterwards the card switches by itself and reports through onToggle.
   */
  isOpen: boolean;
  onAction(action: SkillAction): void;
  onToggle(isOpen: boolean): void;
}

export function skillCard(t: Translate, entry: SkillLibraryEntry, options: SkillCardOptions): HTMLElement {
  const { name } = entry;
  const { title, tagline, description, whenToUse, iconKey, category } = resolveSkillDisplay(t, entry);

  const names = createPart('div', 'skill-names');
  names.append(createPart('h4', 'skill-title', title), createPart('span', 'skill-slug', name));
  const details = createPart('div', 'skill-details');
  // The heading is left out along with the text when there is no advice on when to use the skill.
  if (whenToUse) details.append(...detail(t('skill.whenToUse'), whenToUse));
  details.append(...detail(t('skill.fullDescription'), description));
  const top = createPart('div', 'skill-top');
  top.append(
    skillIconSvg(iconKey),
    names,
    ...createFlags(t, entry, options.actions),
    createDetailsToggle(t, title, details, options),
  );

  const foot = createPart('div', 'skill-foot');
  if (category) foot.append(createPart('span', 'skill-category', t(`skill.category.${category}`)));
  if (options.state) foot.append(createPart('span', 'skill-state', options.state));
  for (const action of options.actions) {
    const button = createButton('button skill-action', t(`skill.${action}`), () => options.onAction(action));
    // Several cards can carry the same button text, so the label adds the title to tell them apart
    // for screen readers.
    button.ariaLabel = `${t(`skill.${action}`)} — ${title}`;
    foot.append(button);
  }

  const card = createPart('article', 'skill-card');
  card.dataset.skill = name;
  if (category) card.dataset.category = category;
  card.append(top, createPart('p', 'skill-tagline', tagline), foot, details);
  return card;
}

/**
 * The key only selects markup from SKILL_ICONS and is not inserted itself. An unknown key leaves
 * the tile empty.
 */
function skillIconSvg(key: string): HTMLElement {
  const tile = createPart('span', 'skill-icon');
  tile.dataset.icon = key;
  tile.ariaHidden = 'true';
  tile.innerHTML = SKILL_ICONS.get(key) ?? '';
  return tile;
}

/**
 * A version takes precedence over the local-copy label, and a skill with neither a version nor a
 * "remove" action gets no such flag. The update dot is independent of both.
 */
function createFlags(
  t: Translate,
  { version, updateAvailable }: SkillLibraryEntry,
  actions: readonly SkillAction[],
): HTMLElement[] {
  const flags: HTMLElement[] = [];
  if (version !== undefined) {
    const chip = createPart('span', 'skill-flag', `v${version}`);
    chip.title = t('skill.version');
    flags.push(chip);
  } else if (actions.includes('remove')) {
    flags.push(createPart('span', 'skill-flag', t('skill.localCopy')));
  }
  if (updateAvailable) {
    const dot = createPart('span', 'skill-update-dot');
    // The dot has no text, so it needs a role and a label to be announced.
    dot.role = 'img';
    dot.ariaLabel = t('skill.hasUpdate');
    dot.title = t('skill.hasUpdate');
    flags.push(dot);
  }
  return flags;
}

function createDetailsToggle(
  t: Translate,
  title: string,
  details: HTMLElement,
  { isOpen, onToggle }: Pick<SkillCardOptions, 'isOpen' | 'onToggle'>,
): HTMLElement {
  const toggle = createButton('icon-button skill-more', '', () => {
    // Reads the current state from the element, because isOpen still holds the value from when the
    // card was built.
    const opens = details.hidden === true;
    show(opens);
    onToggle(opens);
  });
  // aria-controls needs an id that is unique in the document, and a random one stays so even if
  // the same skill is drawn twice.
  details.id = `skill-details-${crypto.randomUUID()}`;
  toggle.setAttribute('aria-controls', details.id);

  // Sets visibility, aria-expanded and both labels together, so that they cannot disagree.
  function show(on: boolean): void {
    const label = t(on ? 'skill.collapse' : 'skill.expand');
    details.hidden = !on;
    toggle.ariaExpanded = String(on);
    toggle.title = label;
    toggle.ariaLabel = `${label} — ${title}`;
  }

  // Applies the starting state without calling onToggle, which is reserved for clicks.
  show(isOpen);
  return toggle;
}

const detail = (heading: string, text: string) => [
  createPart('h5', 'skill-detail-title', heading),
  createPart('p', 'skill-detail-text', text),
];
