import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import { readInstalledContent } from '@zolt/agent-runtime/content-delivery/content-channel';
import { readTemplateMarker } from './starters';

/**
 * Finds out to which pack a folder belongs. A folder records only its starter. Downloaded packs may share a starter, or
 * have another id than their starter.
 */
export interface PackStarters {
  /**
   * Returns the pack to which a folder belongs, judging by its starter. If the starter leaves this open, prefers
   * `claim`. Null if the folder has no starter.
   */
  packOf(folder: string, claim: string | null): string | null;
  starterOf(packId: string): string;
  /** Returns the downloaded pack that contains the mission now. The mission may have started in another pack. */
  packTeaching(missionId: string): ProjectPack | undefined;
}

export function openPackStarters(userDataDir: string): PackStarters {
  let delivered: readonly ProjectPack[] | undefined;
  const packs = () => {
    delivered ??= readInstalledContent(userDataDir)?.bundle.packs ?? [];
    return delivered;
  };

  return {
    packOf(folder, claim) {
      const starter = readTemplateMarker(folder);
      if (starter === null) return null;
      const ids = packs().flatMap(({ id, templateId }) => (templateId === starter ? id : []));
      const isPack = (packId: string | null) => packs().some(({ id }) => id === packId);
      if (ids.length === 0 && !isPack(starter) && isPack(claim)) return claim; // the pack's starter was renamed
      return [claim, starter].find((id) => id !== null && ids.includes(id)) ?? ids[0] ?? starter;
    },
    starterOf: (packId) => packs().find(({ id }) => id === packId)?.templateId ?? packId,
    packTeaching: (missionId) => packs().find(({ missions }) => missions.some(({ id }) => id === missionId)),
  };
}
