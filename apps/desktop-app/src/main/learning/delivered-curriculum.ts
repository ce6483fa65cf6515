import type { ContentBundle } from '@zolt/agent-protocol/course/content-bundle';
import { readInstalledContent } from '@zolt/agent-runtime/content-delivery/content-channel';
import { setLessonsRoot } from '@zolt/agent-runtime/preview/static-preview';
import { type AssetFolders, hasStarter, resolveLessonsDir } from './starters/starters';

/**
 * Returns the downloaded curriculum for a page that is loading. Null if there is none, or if one of its packs has no
 * starter. Also switches to the newest lessons, which may have been downloaded after the app's start.
 */
export function readDeliveredCurriculum(assets: AssetFolders): ContentBundle | null {
  setLessonsRoot(resolveLessonsDir(assets));
  const bundle = readInstalledContent(assets.userDataDir)?.bundle;
  const missing = bundle?.packs.find(({ templateId }) => !hasStarter(assets, templateId));
  if (!bundle || !missing) return bundle ?? null;
  const { id, templateId } = missing;
  console.warn(
    `[ZOLT] content bundle ${bundle.revision} rejected: pack ${id} has no starter (templates/${templateId})`,
  );
  return null;
}
