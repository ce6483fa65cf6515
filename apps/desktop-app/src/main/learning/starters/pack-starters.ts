import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import { readInstalledContent } from '@zolt/agent-runtime/content-delivery/content-channel';
import { readTemplateMarker } from './starters';

/** A folder names the starter that it was made from. Delivered packs may share one, or have another name than theirs. */
export interface PackStarters {
  /** The pack to which a folder belongs by its starter: the claimed one, if it can be. Null without a starter. */
  packOf(folder: string, claim: string | null): string | null;
  /** The starter of a pack. */
  starterOf(packId: string): string;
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
      return [claim, starter].find((id) => id !== null && ids.includes(id)) ?? ids[0] ?? starter;
    },
    starterOf: (packId) => packs().find(({ id }) => id === packId)?.templateId ?? packId,
  };
}
