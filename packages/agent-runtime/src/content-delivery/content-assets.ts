import { createHash } from 'node:crypto';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { ContentAsset } from '@zolt/agent-protocol/course/content-bundle';
import { isRecord } from '@zolt/agent-protocol/records';
import { isPortablePath } from '../portable-path';

export const MAX_ASSET_BYTES = 4 * 1024 * 1024;
export const MAX_TOTAL_BYTES = 24 * 1024 * 1024;
/** Dotfiles that may be delivered: `.keep` preserves an empty folder of a starter project. */
export const DOTTED_ALLOWLIST = ['.keep'];

/**
 * Replaces the folder's contents with the delivered files. If the files do not match the manifest, throws and leaves
 * the folder unchanged.
 */
export function installContentAssets(
  targetDir: string,
  manifest: readonly ContentAsset[],
  payload: readonly unknown[],
): { files: number; bytes: number } {
  const assets = checkAssets(manifest, payload);
  rmSync(targetDir, { recursive: true, force: true });
  for (const [path, content] of assets) {
    const file = join(targetDir, path);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, content);
  }
  return { files: assets.size, bytes: [...assets.values()].reduce((sum, { length }) => sum + length, 0) };
}

export function assertSafeAssetPath(value: unknown): string {
  if (typeof value !== 'string' || value === '') throw new Error('자산 경로가 비어 있습니다.');
  if (!isPortablePath(value, DOTTED_ALLOWLIST)) throw new Error(`허용되지 않는 자산 경로: ${value}`);
  if (!/^(templates|lessons)\//.test(value)) {
    throw new Error(`자산은 templates/ 또는 lessons/ 아래여야 합니다: ${value}`);
  }
  return value;
}

/** Returns the decoded contents by path. Throws if the payload does not match the manifest. */
function checkAssets(manifest: readonly ContentAsset[], payload: readonly unknown[]): Map<string, Buffer> {
  const expected = new Map(manifest.map((asset) => [assertSafeAssetPath(asset.path), asset]));
  const assets = new Map<string, Buffer>();
  const seen = new Set<string>();
  let totalBytes = 0;

  for (const entry of payload) {
    const { path: name, contentBase64 } = isRecord(entry) ? entry : {};
    const path = assertSafeAssetPath(name);
    const asset = expected.get(path);
    if (!asset) throw new Error(`매니페스트에 없는 자산: ${path}`);
    // Some file systems ignore case: `a` and `A` would be the same file there.
    if (seen.has(path.toLowerCase())) throw new Error(`같은 자산이 두 번 왔습니다: ${path}`);
    seen.add(path.toLowerCase());
    if (typeof contentBase64 !== 'string') throw new Error(`자산 내용이 문자열이 아닙니다: ${path}`);

    const content = Buffer.from(contentBase64, 'base64');
    if (content.length > MAX_ASSET_BYTES) throw new Error(`자산이 너무 큽니다: ${path}`);
    totalBytes += content.length;
    if (totalBytes > MAX_TOTAL_BYTES) throw new Error('자산 합계가 너무 큽니다.');
    if (content.length !== asset.bytes) throw new Error(`자산 크기가 매니페스트와 다릅니다: ${path}`);
    const checksum = createHash('sha256').update(content).digest('hex');
    if (checksum !== asset.sha256) throw new Error(`자산 체크섬이 맞지 않습니다: ${path}`);
    assets.set(path, content);
  }

  const missing = [...expected.keys()].filter((path) => !assets.has(path));
  if (missing.length > 0) throw new Error(`자산이 빠졌습니다: ${missing.slice(0, 3).join(', ')}`);
  return assets;
}
