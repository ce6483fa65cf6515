import type { CatalogueKey } from '@zolt/agent-runtime/i18n/catalog';
import type { PageElements } from '../elements';
import type { Needs } from '../page';

/** A command that the student runs by typing a slash and its name. */
export type SlashCommand = {
  name: string;
  /** Another name to search by, in the student's language. */
  label?: CatalogueKey;
  hint: CatalogueKey;
} & ({ button: ButtonName } | { run(page: Needs<'composerState'>): void });

type ButtonName = {
  [Name in keyof PageElements]: PageElements[Name] extends HTMLButtonElement ? Name : never;
}[keyof PageElements];

/** A command with a `button` clicks that button, and is disabled together with it. */
export const SLASH_COMMANDS: readonly SlashCommand[] = [
  { name: 'new', label: 'slash.new.label', hint: 'slash.new.hint', button: 'newConversationBtn' },
  { name: 'push', hint: 'slash.push.hint', button: 'syncPushBtn' },
  { name: 'pull', hint: 'slash.pull.hint', button: 'syncPullBtn' },
  { name: 'publish', label: 'slash.publish.label', hint: 'slash.publish.hint', button: 'syncPublishBtn' },
  {
    name: 'new-project',
    label: 'slash.newProject.label',
    hint: 'slash.newProject.hint',
    button: 'syncNewBtn',
  },
  {
    name: 'open-folder',
    label: 'slash.openFolder.label',
    hint: 'slash.openFolder.hint',
    button: 'openFolderBtn',
  },
  {
    name: 'switch-project',
    label: 'slash.switchProject.label',
    hint: 'slash.switchProject.hint',
    button: 'projectSwitchBtn',
  },
  { name: 'sidebar', label: 'slash.sidebar.label', hint: 'slash.sidebar.hint', button: 'sidebarToggle' },
  {
    name: 'effort-low',
    label: 'slash.effortLow.label',
    hint: 'slash.effortLow.hint',
    run: (page) => page.composerState.setEffort('low'),
  },
  {
    name: 'effort-medium',
    label: 'slash.effortMedium.label',
    hint: 'slash.effortMedium.hint',
    run: (page) => page.composerState.setEffort('medium'),
  },
  {
    name: 'effort-high',
    label: 'slash.effortHigh.label',
    hint: 'slash.effortHigh.hint',
    run: (page) => page.composerState.setEffort('high'),
  },
  {
    name: 'plan',
    label: 'slash.plan.label',
    hint: 'slash.plan.hint',
    run: (page) => page.composerState.setPlanMode(true),
  },
];
