import { createButton, setHidden } from '../widgets/dom';

/** Shows suggested messages above the input box, and the placeholder in it. */
export interface ComposerPrompt {
  render(prompt: ComposerPromptView | null): void;
}

export interface ComposerPromptView {
  placeholder?: string;
  chips?: readonly string[];
}

export interface ComposerPromptOptions {
  input: HTMLTextAreaElement;
  chipsEl: HTMLElement;
  defaultPlaceholder: string;
  onFill(text: string): void;
}

const PROMPT_CHIP_MAX = 3;

export function createComposerPrompt(options: ComposerPromptOptions): ComposerPrompt {
  const { input, chipsEl, defaultPlaceholder, onFill } = options;

  let shown: string | undefined;

  /** Skips an unchanged prompt, because new chips would lose the focus. */
  function render(prompt: ComposerPromptView | null): void {
    const next = JSON.stringify(prompt);
    if (next === shown) return;
    shown = next;
    const chips = prompt?.chips?.slice(0, PROMPT_CHIP_MAX) ?? [];
    input.placeholder = prompt?.placeholder ?? defaultPlaceholder;
    chipsEl.replaceChildren(...chips.map(createChip));
    setHidden(chipsEl, chips.length === 0);
  }

  function createChip(text: string): HTMLElement {
    const chip = createButton('pill', text, () => {
      if (text) onFill(text);
    });
    chip.title = text;
    return chip;
  }

  render(null);
  return { render };
}
