import type { AuthState } from '@zolt/agent-runtime/protocol/app';
import { failureText } from './failure-text';
import type { Needs, PageModule } from './page';
import { createRenewableSignal } from './renewable-signal';
import { createCopyButton } from './widgets/copy-button';
import { createPart } from './widgets/dom';

/** Who is signed in. */
export interface Session {
  readonly signedIn: boolean;
  readonly source: AuthState['source'];
  /** Aborted when a student signs in or out, so that answers to earlier requests do not reach the next student. */
  readonly signal: AbortSignal;
  /** Requests the sign-in state when the page loads, and tells every module. */
  main(): Promise<void>;
}

export function createSession(page: Needs<'column'>): PageModule<Session> {
  const { zolt, el, t, tell } = page;
  const presence = createRenewableSignal();
  let state: AuthState | undefined;

  async function main(): Promise<void> {
    const first = await zolt.getAuthState();
    if (!state) follow(first); // a change that arrived meanwhile is newer
  }

  function follow(next: AuthState): void {
    if (next.signedIn !== state?.signedIn) presence.renew();
    state = next;
    el.keyStoreNote.hidden = true;
    const problem = next.problem && createPart('p', 'sign-in-help', failureText(t, next.problem));
    el.signInAddress.replaceChildren(...(problem ? [problem] : []));
    tell('signInChanged');
  }

  /** Shows the URL of the sign-in page, for computers that open no browser by themselves. */
  function showAddress(address: string): void {
    const parts = [createPart('code', '', address), createCopyButton('button', () => address, t)];
    if (state?.signedIn) {
      const box = createPart('div', 'sign-in-address');
      box.append(...parts);
      page.column.appendInfoMessage(t('signIn.address'), box); // the button to sign in again is in the chat
    } else {
      el.signInAddress.replaceChildren(createPart('p', 'sign-in-help', t('signIn.address')), ...parts);
    }
  }

  return {
    verbs: {
      get signedIn() {
        return state?.signedIn === true;
      },
      get source() {
        return state?.source ?? 'none';
      },
      get signal() {
        return presence.current;
      },
      main,
    },
    start() {
      zolt.onAuthStateChanged(follow);
      zolt.onKeyStoreAwaited(() => {
        el.keyStoreNote.textContent = t('signIn.keyStore');
        el.keyStoreNote.hidden = state !== undefined;
      });
      zolt.onEarlierWorkAwaited((isAwaited) => {
        el.earlierWorkNote.textContent = isAwaited ? t('sync.earlierWork') : '';
      });
      zolt.onSignInAddress(showAddress);
      el.signInBtn.addEventListener('click', () => void zolt.startSignIn());
    },
  };
}
