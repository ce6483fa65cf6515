import type { Translate } from '../page';
import { createButton } from './dom';

const COPIED_MS = 1500;

/** Creates a button that copies a text. It says "Copied" only if the clipboard has accepted the text. */
export function createCopyButton(className: string, textOf: () => string, t: Translate): HTMLButtonElement {
  const copy = createButton(className, t('code.copy'), async () => {
    try {
      await navigator.clipboard.writeText(textOf());
    } catch {
      return; // the button still says "Copy"
    }
    copy.textContent = t('code.copied');
    setTimeout(() => {
      copy.textContent = t('code.copy');
    }, COPIED_MS);
  });
  return copy;
}
