import { randomBytes } from 'node:crypto';
import { KEY_BYTES } from './secrets';

/** Without this limit, the app could wait forever for a key store that asks for its password in a hidden window. */
const UNLOCK_TIMEOUT_MS = 30_000;

let isBusy = false;

/** Whether a call to the key store is still running. Such a call can outlast its timeout, and blocks a thread. */
export const isKeyStoreBusy = () => isBusy;

/** Returns the app's key from the system's key store, and creates it if necessary. Rejects if there is no key store. */
export async function readSystemKey(appName: string): Promise<Uint8Array> {
  const { AsyncEntry } = await import('@napi-rs/keyring');
  // The other store on Linux, `keyutils`, loses its content when the computer shuts down.
  const entry = new AsyncEntry(appName, 'secrets', { linux: { store: 'secret-service' } });
  const signal = AbortSignal.timeout(UNLOCK_TIMEOUT_MS);

  async function readOrMake(): Promise<Uint8Array> {
    const known = await entry.getSecret(signal);
    if (known) return Uint8Array.from(known);
    await entry.setSecret(randomBytes(KEY_BYTES), signal);
    const stored = await entry.getSecret(signal); // another instance may have stored its key at the same time
    return Uint8Array.from(stored ?? []);
  }

  const timedOut = new Promise<never>((_, reject) => {
    signal.addEventListener('abort', () => reject(new Error('The key store does not answer.')));
  });
  isBusy = true;
  const answer = readOrMake().finally(() => {
    isBusy = false;
  });
  return Promise.race([answer, timedOut]);
}
