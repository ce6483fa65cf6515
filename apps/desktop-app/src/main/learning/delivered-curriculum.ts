import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { ContentBundle } from '@zolt/agent-protocol/course/content-bundle';
import { readInstalledContent } from '@zolt/agent-runtime/content-delivery/content-channel';
import { type AssetFolders, resolveTemplatesDir } from './starters/starters';

/** The curriculum that was delivered, as long as each of its packs can be started. */
export function readDeliveredCurriculum(assets: AssetFolders): ContentBundle | null {
  const bundle = readInstalledContent(assets.userDataDir)?.bundle;
  const isMissing = ({ templateId }: { templateId: string }) =>
    !existsSync(join(resolveTemplatesDir(assets, templateId), templateId));
  const missing = bundle?.packs.find(isMissing);
  if (!bundle || !missing) return bundle ?? null;
  const { id, templateId } = missing;
  console.warn(
    `[ZOLT] content bundle ${bundle.revision} rejected: pack ${id} has no starter (templates/${templateId})`,
  );
  return null;
}
