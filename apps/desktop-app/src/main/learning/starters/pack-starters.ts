import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import { readInstalledContent } from '@zolt/agent-runtime/content-delivery/content-channel';
import { readTemplateMarker } from './starters';

/** A folder names the starter that it was made from. Delivered packs may share one, or have another name than theirs. */
export interface PackStarters {
  /** The pack to which a folder belongs by its starter: the claimed one, if it can be. Null without a starter. */
  packOf(folder: string, claim: string | null): string | null;
  /** The starter of a pack. */
  starterOf(packId: string): string;
  /** The delivered pack that has the mission today; it may have begun in one of another name. */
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
      if (ids.length === 0 && !isPack(starter) && isPack(claim)) return claim; // its starter has got another name
      return [claim, starter].find((id) => id !== null && ids.includes(id)) ?? ids[0] ?? starter;
    },
    starterOf: (packId) => packs().find(({ id }) => id === packId)?.templateId ?? packId,
    packTeaching: (missionId) => packs().find(({ missions }) => missions.some(({ id }) => id === missionId)),
  };
}
