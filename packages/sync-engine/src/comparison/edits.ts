import type { FolderReader } from '../project/folder-capture';
import type { ZoltIgnorer } from '../project/ignorer';
import { foldName } from './name-matching';

/** Whether the folder's files have changed since the last sync. */
export async function hasEdits(reader: FolderReader, ignorer: ZoltIgnorer): Promise<boolean> {
  const { files, isPartial } = await reader.capture({ withoutLarge: true });
  if (isPartial) return true; // an unread large file may have changed
  const agreed = new Map<string, string>();
  for (const [path, { localPath = path, hash }] of Object.entries((await reader.readLastSync()).files)) {
    if (!ignorer.isIgnored(path)) agreed.set(foldName(localPath), hash);
  }
  return (
    files.length !== agreed.size || files.some((file) => agreed.get(foldName(file.relPath)) !== file.hash)
  );
}
