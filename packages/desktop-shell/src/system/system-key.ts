import { randomBytes } from 'node:crypto';
import { KEY_BYTES } from './secrets';

/** A store can ask the person to unlock it, in a window that may never be seen. */
const ANSWER_LIMIT_MS = 30_000;

let isAwaited = false;

/** Whether the store still owes an answer, also when nobody waits for it any more: it holds a thread until then. */
export const isKeyStoreAwaited = () => isAwaited;

/** The app's key in the system's key store, made at the first call. Rejects where there is no such store. */
export async function readSystemKey(appName: string): Promise<Uint8Array> {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  // The other store of Linux forgets everything when the computer is switched off.
  const entry = new AsyncEntry(appName, 'secrets', { linux: { store: 'secret-service' } });
  const signal = AbortSignal.timeout(ANSWER_LIMIT_MS);

  async function readOrMake(): Promise<Uint8Array> {
    const known = await entry.getSecret(signal);
    if (known) return Uint8Array.from(known);
    await entry.setSecret(randomBytes(KEY_BYTES), signal);
    const stored = await entry.getSecret(signal); // another instance may have been quicker
    return Uint8Array.from(stored ?? []);
  }

  const timedOut = new Promise<never>((_, reject) => {
    signal.addEventListener('abort', () => reject(new Error('The key store does not answer.')));
  });
  isAwaited = true;
  const answer = readOrMake().finally(() => {
    isAwaited = false;
  });
  return Promise.race([answer, timedOut]);
}
