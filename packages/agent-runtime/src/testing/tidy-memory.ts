import { setFlagsFromString } from 'node:v8';
import { runInNewContext } from 'node:vm';

/** Runs the garbage collector every 20 ms until the returned function is called. */
export function keepTidyingMemory(): () => void {
  setFlagsFromString('--expose_gc');
  const interval = setInterval(runInNewContext('gc'), 20);
  return () => clearInterval(interval);
}
