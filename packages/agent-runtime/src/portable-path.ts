/** Characters that some system refuses in a file's name. */
// biome-ignore lint/suspicious/noControlCharactersInRegex: these are among them
export const ILLEGAL_IN_NAME = /[\x00-\x1f<>:|?*"\\]/;
/** Names that Windows keeps for devices, whatever follows the dot. */
export const WINDOWS_RESERVED = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;
const MAX_PATH_BYTES = 240;

/**
 * Whether a downloaded file may have this relative path: every system takes it as it is, stays inside the folder
 * with it and shows the file. Names that begin with a dot need permission.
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
