/**
 * Stands in for what a game may use of a browser beside its rules: sounds, a stored best score, the page. All of it
 * stays silent and counts as 0.
 */
const silent = new Proxy(nothing, {
  get(_target, key) {
    if (key === Symbol.toPrimitive) return () => 0;
    if (key === 'then') return callAtOnce; // such as when a sound has started
    return silent;
  },
  set: () => true,
  apply: () => silent,
  construct: () => silent,
});

function nothing() {}

function callAtOnce(done) {
  done?.();
  return silent;
}

for (const name of [
  'window',
  'document',
  'AudioContext',
  'webkitAudioContext',
  'Audio',
  'Image',
  'localStorage',
  'sessionStorage',
  'addEventListener',
  'requestAnimationFrame',
]) {
  Object.defineProperty(globalThis, name, { value: silent, configurable: true, writable: true });
}
