import type { Needs, PageModule } from '../page';
import { createPart, setHidden } from '../widgets/dom';
import { fitAbove } from './room-above';
import { SLASH_COMMANDS, type SlashCommand } from './slash-commands';

/** Lists the matching commands while the input box contains only a slash and the start of a word. */
export interface SlashMenu {
  updateSlashMenu(): void;
  /** Handles a key if the menu is open. Returns whether the menu used the key. */
  takeKey(event: KeyboardEvent): boolean;
  /**
   * Runs the command that `text` names, or empties the box if there is no such command. Returns false if `text` is an
   * ordinary message.
   */
  runSlashWord(text: string): boolean;
}

/** A text with a second slash is a path, and is sent as a message. */
const SLASH_WORD = /^\/[^\s/]*$/;

export function createSlashMenu(page: Needs<'composer' | 'composerState'>): PageModule<SlashMenu> {
  const { t, el } = page;
  const menu = el.slashMenu;
  let slashMatches: readonly SlashCommand[] = [];
  let slashIndex = 0;

  function updateSlashMenu(): void {
    const text = el.input.value;
    slashMatches = SLASH_WORD.test(text) ? findCommands(text.slice(1).toLowerCase()) : [];
    slashIndex = 0;
    renderSlashMenu();
  }

  function findCommands(word: string): SlashCommand[] {
    return SLASH_COMMANDS.filter(
      ({ name, label }) => name.includes(word) || (label && t(label).toLowerCase().includes(word)),
    );
  }

  function closeSlashMenu(): void {
    slashMatches = [];
    renderSlashMenu();
  }

  function renderSlashMenu(): void {
    const options = slashMatches.map(createOption);
    const current = options[slashIndex];
    menu.replaceChildren(...options);
    setHidden(menu, !current);
    if (!current) {
      el.input.removeAttribute('aria-activedescendant');
      return;
    }
    el.input.setAttribute('aria-activedescendant', current.id);
    fitAbove(menu, el.composer);
    current.scrollIntoView({ block: 'nearest' });
  }

  function createOption(command: SlashCommand, index: number): HTMLElement {
    const option = createPart('div', 'menu-item');
    option.id = `slash-option-${index}`;
    option.role = 'option';
    option.ariaSelected = String(index === slashIndex);
    option.ariaDisabled = String(!isEnabled(command));
    option.append(
      createPart('span', 'slash-name', `/${command.name}`),
      createPart('span', 'row-sub', t(command.hint)),
    );
    option.addEventListener('mousedown', (event) => {
      event.preventDefault(); // the input box keeps the focus
      runSlashCommand(command);
    });
    return option;
  }

  const isEnabled = (command: SlashCommand) => !('button' in command && el[command.button].disabled);

  function runSlashCommand(command: SlashCommand): void {
    if (!isEnabled(command)) return;
    page.composer.setText('');
    if ('button' in command) el[command.button].click();
    else command.run(page);
  }

  function takeKey({ key }: KeyboardEvent): boolean {
    const command = slashMatches[slashIndex];
    if (!command) return false;
    if (key === 'ArrowDown') moveSlashSelection(1);
    else if (key === 'ArrowUp') moveSlashSelection(-1);
    else if (key === 'Escape') closeSlashMenu();
    else if (key === 'Tab') page.composer.setText(`/${command.name}`);
    else if (key === 'Enter') runSlashCommand(command);
    else return false;
    return true;
  }

  function moveSlashSelection(step: number): void {
    slashIndex = (slashIndex + step + slashMatches.length) % slashMatches.length;
    renderSlashMenu();
  }

  return {
    verbs: {
      updateSlashMenu,
      takeKey,
      runSlashWord(text) {
        if (!SLASH_WORD.test(text)) return false;
        const command = SLASH_COMMANDS.find(({ name }) => `/${name}` === text);
        if (command) runSlashCommand(command);
        else page.composer.setText('');
        return true;
      },
    },
    start() {
      document.addEventListener(
        'click',
        ({ target }) => {
          if (target !== el.input && !menu.contains(target as Node)) closeSlashMenu();
        },
        { capture: true },
      );
    },
  };
}
