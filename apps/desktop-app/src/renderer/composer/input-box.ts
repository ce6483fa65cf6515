/** The message box, which grows with its text. */
export interface InputBox {
  setText(text: string): void;
  /** Puts a text back into the box, above what was typed meanwhile. */
  putBack(text: string): void;
  /** Appends a text unless the box already ends with it, and puts the caret at the end. */
  fill(text: string): void;
}

const INPUT_MAX_HEIGHT_PX = 220;
/** A longer text always needs the full height. Measuring it at every key press would slow down typing. */
const MEASURED_MAX_CHARS = 10_000;

export function createInputBox(input: HTMLTextAreaElement, onChange: () => void): InputBox {
  function setText(text: string): void {
    input.value = text;
    follow();
  }

  function follow(): void {
    autoResizeTextarea();
    onChange();
  }

  function autoResizeTextarea(): void {
    if (!input.checkVisibility()) return; // a hidden box has no height to measure
    let height = INPUT_MAX_HEIGHT_PX;
    if (input.value.length <= MEASURED_MAX_CHARS) {
      input.style.height = 'auto';
      height = Math.min(input.scrollHeight, height);
    }
    input.style.height = `${height}px`;
  }

  input.addEventListener('input', follow);
  new IntersectionObserver(autoResizeTextarea).observe(input); // measures text that was set while the box was hidden
  return {
    setText,
    putBack(text) {
      if (!text) return;
      setText(input.value.trim() ? `${text}\n\n${input.value}` : text);
    },
    fill(text) {
      const typed = input.value;
      const isThere = typed.trimEnd().endsWith(text); // the text is there already after a double click, for example
      if (!isThere) setText(typed.trim() ? `${typed.replace(/\n?$/, '\n')}${text}` : text);
      input.focus();
      input.setSelectionRange(input.value.length, input.value.length);
    },
  };
}
