/** No disk has a file and a folder of one name. Says which paths cannot stand beside these files. */
export function findClashes(files: readonly string[]): (path: string) => boolean {
  let known: { paths: Set<string>; folders: Set<string> } | undefined; // mostly nobody asks
  return (path) => {
    known ??= { paths: new Set(files), folders: foldersOf(files) };
    if (known.folders.has(path)) return true;
    for (const parent of parentsOf(path)) if (known.paths.has(parent)) return true;
    return false;
  };
}

export function foldersOf(files: readonly string[]): Set<string> {
  const folders = new Set<string>();
  for (const path of files) {
    for (const parent of parentsOf(path)) {
      if (folders.has(parent)) break;
      folders.add(parent);
    }
  }
  return folders;
}

/** The nearest first. */
function* parentsOf(path: string): Generator<string> {
  for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1))
    yield path.slice(0, end);
}
