import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import type { Bridge } from '../../../window-bridge/bridge';
import { catalogue } from '../pack-catalogue';

/**
 * Archives files of earlier missions that would be in the way of this one. Does nothing if they were archived before.
 * Never throws.
 */
export async function archiveEarlierWork(
  bridge: Bridge,
  mission: MissionSpec,
  missionRunId: string,
): Promise<void> {
  const archive = catalogue.MISSION_ARCHIVES[mission.id];
  if (!archive) return;
  const archived = bridge.learningArchive(archive.folder, archive.files, missionRunId);
  await archived.catch(() => undefined); // on failure, the agent may overwrite the old files
}
