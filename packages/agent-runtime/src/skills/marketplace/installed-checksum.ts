/*
 * Walks a skill's folder, rebuilds the file list of a package from the bytes on disk, and applies
 * the same limits and checksum as for a downloaded package.
 */
import { readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { projectFiles } from '../../project/project-files';
import {
  MAX_FILE_BYTES,
  MAX_PACKAGE_BYTES,
  MAX_SKILL_FILES,
  type MarketplaceFile,
  marketplacePackageChecksum,
  normalizeMarketplaceFiles,
} from './package';

/**
 * Returns the checksum that a skill's folder would have as a package. Undefined if the folder cannot have come from a
 * package.
 */
export async function installedPackageChecksum(folder: string): Promise<string | undefined> {
  const reader = projectFiles(folder, () => false);
  const files: MarketplaceFile[] = [];
  // Shrinks with each file: after 2.5 MiB, the next read is limited to 0.5 MiB instead of 1 MiB.
  let remainingBytes = MAX_PACKAGE_BYTES;

  async function collect(prefix: string): Promise<void> {
    for (const entry of await readdir(join(folder, prefix), { withFileTypes: true })) {
      const path = prefix + entry.name;
      if (entry.isDirectory()) {
        // Empty folders add no file, so they do not change the checksum.
        await collect(`${path}/`);
        continue;
      }
      // Links are neither folders nor files here, so one link is enough to end the walk, as is a
      // 101st file.
      if (!entry.isFile() || files.length === MAX_SKILL_FILES) throw new Error('no package holds this');
      const bytes = await reader.read(join(folder, path), Math.min(MAX_FILE_BYTES, remainingBytes));
      remainingBytes -= bytes.length;
      files.push({ path, contentBase64: Buffer.from(bytes).toString('base64') });
    }
  }

  try {
    await collect('');
    return marketplacePackageChecksum(normalizeMarketplaceFiles(files));
  } catch {
    return undefined;
  }
}
