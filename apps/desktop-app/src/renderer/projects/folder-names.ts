/** The folder as a person reads it: their home is "~" on a Mac. */
export function shortenHome(path: string): string {
  return path.replace(/^\/Users\/[^/]+/, '~');
}

/** Short enough for a row of a list: the start and the end of the path. */
export function pickerPathLabel(path: string): string {
  const shown = shortenHome(path);
  const parts = shown.replace(/\/+$/, '').split('/');
  return (parts.length > 3 ? [parts[0], parts[1], '…', parts.at(-1)] : parts).join('/') || shown;
}

export function folderBasename(path: string): string {
  return path.split(/[/\\]/).filter(Boolean).at(-1) ?? '';
}
