import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import type { Bridge } from '../../../window-bridge/bridge';
import { catalogue } from '../pack-catalogue';

/** Puts the results of earlier missions aside that a mission begins without, unless that has been done. Never fails. */
export async function putEarlierWorkAside(
  bridge: Bridge,
  mission: MissionSpec,
  missionRunId: string,
): Promise<void> {
  const archive = catalogue.MISSION_ARCHIVES[mission.id];
  if (!archive) return;
  const archived = bridge.learningArchive(archive.folder, archive.files, missionRunId);
  await archived.catch(() => undefined); // the old files are then replaced as the agent works
}
