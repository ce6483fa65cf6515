/** The box in which the student writes; it grows with its text. */
export interface InputBox {
  setText(text: string): void;
  /** Returns a text to the box, above what has been typed there meanwhile. */
  putBack(text: string): void;
  /** Adds a text that the student will want to go on with. */
  fill(text: string): void;
}

const INPUT_MAX_HEIGHT_PX = 220;
/** A longer text fills the box for certain; to lay it out anew for each key would hold up the typing. */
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
    if (!input.checkVisibility()) return; // it has no height to measure
    let height = INPUT_MAX_HEIGHT_PX;
    if (input.value.length <= MEASURED_MAX_CHARS) {
      input.style.height = 'auto';
      height = Math.min(input.scrollHeight, height);
    }
    input.style.height = `${height}px`;
  }

  input.addEventListener('input', follow);
  new IntersectionObserver(autoResizeTextarea).observe(input); // what it was given while it was hidden
  return {
    setText,
    putBack(text) {
      if (!text) return;
      setText(input.value.trim() ? `${text}\n\n${input.value}` : text);
    },
    fill(text) {
      const typed = input.value;
      const isThere = typed.trimEnd().endsWith(text); // after a double click, for one
      if (!isThere) setText(typed.trim() ? `${typed.replace(/\n?$/, '\n')}${text}` : text);
      input.focus();
      input.setSelectionRange(input.value.length, input.value.length);
    },
  };
}
