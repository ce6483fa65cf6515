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
  /** Ends when the person signs in or out: what was asked for before is not for whoever comes next. */
  readonly signal: AbortSignal;
  /** Lets every module know who is signed in when the page is loaded. */
  main(): Promise<void>;
}

export function createSession(page: Needs<'column'>): PageModule<Session> {
  const { zolt, el, t, tell } = page;
  const presence = createRenewableSignal();
  let state: AuthState | undefined;

  async function main(): Promise<void> {
    const first = await zolt.getAuthState();
    if (!state) follow(first); // a change that was told meanwhile is newer
  }

  function follow(next: AuthState): void {
    if (next.signedIn !== state?.signedIn) presence.renew();
    state = next;
    el.keyStoreNote.hidden = true;
    const problem = next.problem && createPart('p', 'sign-in-help', failureText(t, next.problem));
    el.signInAddress.replaceChildren(...(problem ? [problem] : []));
    tell('signInChanged');
  }

  /** For a computer that opens no browser by itself. */
  function showAddress(address: string): void {
    const parts = [createPart('code', '', address), createCopyButton('button', () => address, t)];
    if (state?.signedIn) {
      const box = createPart('div', 'sign-in-address');
      box.append(...parts);
      page.column.appendInfoMessage(t('signIn.address'), box); // the way to sign in again stands in the chat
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
