import { createHash } from 'node:crypto';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { ContentAsset } from '@zolt/agent-protocol/course/content-bundle';
import { isRecord } from '@zolt/agent-protocol/records';
import { isPortablePath } from '../portable-path';

export const MAX_ASSET_BYTES = 4 * 1024 * 1024;
export const MAX_TOTAL_BYTES = 24 * 1024 * 1024;
/** Keeps a starter's folder that would be empty without it. */
export const DOTTED_ALLOWLIST = ['.keep'];

/**
 * Makes the folder hold the delivered files and nothing else. Until all of them are found to be what the manifest
 * says, the folder stays as it was.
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

/** The contents by path. */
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
    // Some systems take names that differ only in letter case for one file.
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
