import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

/** Collects the garbage over and over, until the answer is called: what nobody holds is soon gone. */
export function keepTidyingMemory(): () => void {
  setFlagsFromString('--expose_gc');
  const interval = setInterval(runInNewContext('gc'), 20);
  return () => clearInterval(interval);
}
