import { randomUUID } from 'node:crypto';
import { mayBeEqual, sameRemoteVersion } from '@zolt/sync-engine/comparison/classification';
import { readBaseManifest } from '@zolt/sync-engine/project/workspace-store';
import type { SessionOperation, SyncCore } from './core';
import type { ActiveProject } from './records';

/**
 * Brings what another computer has done in a project since the last sync, and sends what was done here, for which nobody
 * waits unless there is something to bring. What was edited here stays, and so does everything while the platform gives
 * no answer.
 */
export async function takeNewerWork(
  core: SyncCore,
  operation: SessionOperation,
  project: ActiveProject,
  assertStillWanted: () => void,
): Promise<void> {
  const { engine } = operation;
  const { projectId } = project;
  const pushing = engine.push(projectId).catch(() => undefined); // it asks about what has changed on both sides
  const isBehind = async () =>
    (await hasNewerFiles(core, operation, project)) &&
    (await pushing) === 'behind' &&
    (await engine.findReplacedEdits(projectId)).length === 0;
  if (!(await isBehind().catch(() => false))) return;
  await core.enqueueProjectOperation(async () => {
    assertStillWanted();
    const kept = { source: 'pre_ai_turn_guard', turnId: `pull_${randomUUID()}` };
    await engine.pull(projectId, kept).catch(() => engine.push(projectId)); // which brings what is still missing
    engine.emitStatus({ kind: 'idle', projectId, updatedAt: Date.now() });
  });
}

/** A look that waits for no upload. What has just gone up is not in the notes of the last sync yet. */
async function hasNewerFiles(
  core: SyncCore,
  { engine, token, signal }: SessionOperation,
  { projectId, folderPath }: ActiveProject,
): Promise<boolean> {
  const [remotes, { files: lastSync }, { files }] = await Promise.all([
    core.clientFor(token, signal).listFiles(projectId),
    readBaseManifest(folderPath),
    engine.captureFiles(projectId),
  ]);
  const here = new Map(files.map((file) => [file.relPath, file]));
  const there = new Set(remotes.map(({ path }) => path));
  const isNew = remotes.some((remote) => {
    const [file, base] = [here.get(remote.path), lastSync[remote.path]];
    const isKnown = base !== undefined && sameRemoteVersion(base.remoteUpdatedAt, remote.updatedAt);
    return !isKnown && !(file && mayBeEqual(file, remote));
  });
  return isNew || files.some(({ relPath }) => lastSync[relPath] && !there.has(relPath));
}
