import type { Translate } from '../page';
import { createButton } from './dom';

const COPIED_MS = 1500;

/** Says "Copied" only when the clipboard has taken the text. */
export function createCopyButton(className: string, textOf: () => string, t: Translate): HTMLButtonElement {
  const copy = createButton(className, t('code.copy'), async () => {
    try {
      await navigator.clipboard.writeText(textOf());
    } catch {
      return; // The button goes on saying "Copy", which is still to be done.
    }
    copy.textContent = t('code.copied');
    setTimeout(() => {
      copy.textContent = t('code.copy');
    }, COPIED_MS);
  });
  return copy;
}
