/** Windows lets nobody replace a file that a virus scanner or an editor is reading, which mostly takes a moment. */
export const FILE_IN_USE_LIMIT_MS = 100;
export const FILE_IN_USE_PAUSE_MS = 10;

export function isFileInUse(error: unknown): boolean {
  const { code = '' } = error as NodeJS.ErrnoException;
  return process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(code);
}
