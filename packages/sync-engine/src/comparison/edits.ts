import type { FolderReader } from '../project/folder-capture';
import type { ZoltIgnorer } from '../project/ignorer';
import { foldName } from './name-matching';

/** Whether the folder is no longer what it and the platform last agreed on. */
export async function hasEdits(reader: FolderReader, ignorer: ZoltIgnorer): Promise<boolean> {
  const { files, isPartial } = await reader.capture({ withoutLarge: true });
  if (isPartial) return true; // a large file that nobody has read yet
  const agreed = new Map<string, string>();
  for (const [path, { localPath = path, hash }] of Object.entries((await reader.readLastSync()).files)) {
    if (!ignorer.isIgnored(path)) agreed.set(foldName(localPath), hash);
  }
  return (
    files.length !== agreed.size || files.some((file) => agreed.get(foldName(file.relPath)) !== file.hash)
  );
}
