import type { ContentBundle } from '@zolt/agent-protocol/course/content-bundle';
import { readInstalledContent } from '@zolt/agent-runtime/content-delivery/content-channel';
import { setLessonsRoot } from '@zolt/agent-runtime/preview/static-preview';
import { type AssetFolders, hasStarter, resolveLessonsDir } from './starters/starters';

/**
 * The curriculum for a page that starts: the delivered one, as long as each of its packs can be started. A newer one
 * may have come since the app itself has started, so its lessons are served from now on, too.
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
