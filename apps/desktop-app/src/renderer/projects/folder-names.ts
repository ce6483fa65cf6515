/** Replaces the home folder of a Mac with `~`, as in `~/cat`. */
export function shortenHome(path: string): string {
  return path.replace(/^\/Users\/[^/]+/, '~');
}

/** Shortens a path for a row of a list, such as `~/Documents/…/cat`. */
export function pickerPathLabel(path: string): string {
  const shown = shortenHome(path);
  const parts = shown.replace(/\/+$/, '').split('/');
  return (parts.length > 3 ? [parts[0], parts[1], '…', parts.at(-1)] : parts).join('/') || shown;
}

export function folderBasename(path: string): string {
  return path.split(/[/\\]/).filter(Boolean).at(-1) ?? '';
}
