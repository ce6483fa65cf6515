/** A row of buttons, one for each value of a setting. */
export interface Choice<Value extends string> {
  show(value: Value): void;
}

export function createChoice<Value extends string>(
  row: HTMLElement,
  onChoose: (value: Value) => void,
): Choice<Value> {
  const buttons = [...row.querySelectorAll('button')];
  for (const button of buttons) {
    button.addEventListener('click', () => onChoose(button.dataset.value as Value));
  }
  return {
    show(value) {
      for (const button of buttons) button.ariaPressed = String(button.dataset.value === value);
    },
  };
}
