import { isRecord } from '@zolt/agent-protocol/records';
import { decodeText, readProjectFile } from './project-files';

const MAX_MANIFEST_BYTES = 1024 * 1024;

/** Returns the content of the project's package.json, or an empty object if it is missing or unreadable. */
export async function readPackageManifest(root: string): Promise<Record<string, unknown>> {
  const file = await readProjectFile(root, 'package.json', { maxBytes: MAX_MANIFEST_BYTES });
  if (!file.ok) return {};
  try {
    const manifest: unknown = JSON.parse(decodeText(file.bytes));
    return isRecord(manifest) ? manifest : {};
  } catch {
    return {};
  }
}
