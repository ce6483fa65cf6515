/*
 * Shows one question dialog for a pairing request and turns the pressed button into a yes or no.
 * The dialog may also carry a checkbox for opening at login, and its answer takes effect only
 * together with an allowed pairing.
 */
import { mt } from '@zolt/agent-runtime/i18n/main-texts';
import type { PairingRequest } from '@zolt/agent-runtime/office/local-server';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import type { OpenAtLogin } from '../system/open-at-login';

/**
 * Both values are positions in the `buttons` array below, so the order of the labels there has to
 * match.
 */
const ALLOW = 0;
const DENY = 1;

/** Asks the student whether a web page may use the agent, and whether the web office should open at login. */
export async function confirmPairing(
  { dialogs }: Pick<DesktopShell, 'dialogs'>,
  openAtLogin: OpenAtLogin,
  { origin }: PairingRequest,
): Promise<boolean> {
  const startsAlready = openAtLogin.isOpenAtLogin();
  const { button, isChecked } = await dialogs.showMessage({
    kind: 'question',
    title: mt('dialog.officePair.title'),
    message: mt('dialog.officePair.message', { origin }),
    detail: mt('dialog.officePair.detail'),
    buttons: [mt('dialog.officePair.allow'), mt('dialog.officePair.deny')],
    defaultButton: DENY,
    cancelButton: DENY,
    ...(!startsAlready && { checkbox: mt('dialog.officePair.autoStart') }),
  });
  const isAllowed = button === ALLOW;
  // A denied pairing leaves the login setting alone, even with the box ticked.
  if (isAllowed && !startsAlready && isChecked) openAtLogin.setOpenAtLogin(true);
  return isAllowed;
}
