/**
 * Windows refuses to replace a file while a virus scanner or an editor reads it. That rarely takes long, so callers
 * retry.
 */
export const FILE_IN_USE_LIMIT_MS = 100;
export const FILE_IN_USE_PAUSE_MS = 10;

export function isFileInUse(error: unknown): boolean {
  const { code = '' } = error as NodeJS.ErrnoException;
  return process.platform === 'win32' && ['EPERM', 'EACCES', 'EBUSY'].includes(code);
}
