/** Characters that at least one operating system refuses in file names. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are among them
export const ILLEGAL_IN_NAME = /[\x00-\x1f<>:|?*"\\]/;
/** Names that Windows reserves for devices, with any extension. */
export const WINDOWS_RESERVED = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;
const MAX_PATH_BYTES = 240;

/**
 * Whether a downloaded file may have this relative path: it must be valid and visible on every system, and stay inside
 * the folder. Only the names in `dottedNames` may begin with a dot.
 */
export function isPortablePath(path: string, dottedNames: readonly string[] = []): boolean {
  return (
    path === path.normalize('NFC') &&
    Buffer.byteLength(path) <= MAX_PATH_BYTES &&
    path.split('/').every((name) => isPortableName(name) || dottedNames.includes(name))
  );
}

function isPortableName(name: string): boolean {
  return !(/^$|^\.|^__MACOSX$|[ .]$/.test(name) || ILLEGAL_IN_NAME.test(name) || WINDOWS_RESERVED.test(name));
}
