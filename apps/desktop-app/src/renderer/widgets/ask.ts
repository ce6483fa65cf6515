import type { Translate } from '../page';
import { createButton, createPart } from './dom';

/** Asks the student to confirm an action. Closing the dialog means no. */
export function ask(t: Translate, question: string, yes: string): Promise<boolean> {
  const dialog = createPart('dialog', 'dialog');
  dialog.role = 'alertdialog';
  dialog.ariaLabel = question;
  const foot = createPart('footer', 'dialog-foot');
  foot.append(
    createButton('button', t('dialog.cancel'), () => dialog.close()),
    createButton('button primary', yes, () => dialog.close('yes')),
  );
  dialog.append(createPart('p', 'dialog-question', question), foot);
  document.body.append(dialog);
  dialog.showModal();
  return new Promise((resolve) => {
    dialog.addEventListener('close', () => {
      dialog.remove();
      resolve(dialog.returnValue === 'yes');
    });
  });
}
