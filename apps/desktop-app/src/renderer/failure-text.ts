import { errorMessageOf } from '@zolt/agent-protocol/errors';
import type { CatalogueKey } from '@zolt/agent-runtime/i18n-catalog';
import type { Translate } from './page';

/** The codes of failures that a student can do something about, as the main process begins its messages with them. */
const TEXTS: readonly [code: string, text: CatalogueKey][] = [
  ['network_unreachable', 'project.offline'],
  ['blob_upload_unreachable', 'project.offline'],
  ['workspace_meta_missing', 'project.folderGone'],
  ['ENOSPC', 'error.diskFull'],
  ['empty_output', 'deploy.empty'],
];

/** Why the platform or the main process has not done what was asked. */
export function failureText(t: Translate, error: unknown): string {
  const message = errorMessageOf(error);
  const key = TEXTS.find(([code]) => message.startsWith(code))?.[1];
  return key ? t(key) : message;
}
