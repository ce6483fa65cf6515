/** Returns a test for paths that cannot exist next to these files, because a file and a folder would share a name. */
export function findClashes(files: readonly string[]): (path: string) => boolean {
  let known: { paths: Set<string>; folders: Set<string> } | undefined; // built on first use, if any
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

/** Yields the folders that contain the path, the nearest first. */
function* parentsOf(path: string): Generator<string> {
  for (let end = path.lastIndexOf('/'); end > 0; end = path.lastIndexOf('/', end - 1))
    yield path.slice(0, end);
}
