import { createHash } from 'node:crypto';
import { failureError } from '@zolt/agent-protocol/failures';
import type { FoundFile } from '@zolt/sync-engine/project/folder-scan';
import type { ZoltIgnorer } from '@zolt/sync-engine/project/ignorer';
import { readSentPictureMarks } from '../conversations/sent-picture-marks';
import { getMainLocale } from '../i18n/main-texts';
import { decodeText } from '../project/project-files';
import { type DeployRootResolution, ENTRY_FILE, resolveDeployRoot } from './deploy-root';
import { buildLandingPage } from './landing-page';
import { canNameFiles, createUsageCheck, isPersonal } from './personal-files';
import { openSite } from './site-files';

/** One file of the site, as listed in requests to the platform. */
export interface DeployFileEntry {
  /** Relative to the published folder. */
  relPath: string;
  /** Lower-case hexadecimal. */
  sha256: string;
  sizeBytes: number;
  contentType: string;
}

export interface OutputManifest extends DeployRootResolution {
  files: DeployFileEntry[];
  /** The content of the files by SHA-256, without duplicates. */
  blobs: Map<string, Uint8Array>;
  totalBytes: number;
}

export interface OutputManifestOptions {
  folderPath: string;
  outputSubdir?: string;
  ignorer: ZoltIgnorer;
  /**
   * Media ids of pictures that the student sent to the agent, in addition to those recorded in the project. They are
   * published only if the site uses them.
   */
  sentPictures?: ReadonlySet<string>;
  /** Limit for all files together. */
  maxBytes: number;
}

export const MAX_BLOB_BYTES = 5 * 1024 * 1024;

export const PUBLISH_MIME_BY_EXT: ReadonlyMap<string, string> = new Map(
  Object.entries({
    html: 'text/html; charset=utf-8',
    htm: 'text/html; charset=utf-8',
    css: 'text/css; charset=utf-8',
    js: 'application/javascript; charset=utf-8',
    mjs: 'application/javascript; charset=utf-8',
    json: 'application/json; charset=utf-8',
    svg: 'image/svg+xml',
    png: 'image/png',
    jpg: 'image/jpeg',
    jpeg: 'image/jpeg',
    gif: 'image/gif',
    webp: 'image/webp',
    ico: 'image/x-icon',
    woff: 'font/woff',
    woff2: 'font/woff2',
    txt: 'text/plain; charset=utf-8',
    md: 'text/markdown; charset=utf-8',
    pdf: 'application/pdf',
    mp4: 'video/mp4',
    webm: 'video/webm',
    mp3: 'audio/mpeg',
    wasm: 'application/wasm',
    map: 'application/json',
  }),
);

/** Collects all files that become public when the project is published. */
export async function collectOutputManifest({
  folderPath,
  outputSubdir,
  ignorer,
  sentPictures = new Set(),
  maxBytes,
}: OutputManifestOptions): Promise<OutputManifest> {
  const resolution = await resolveDeployRoot({
    folderPath,
    ignorer,
    ...(outputSubdir !== undefined && { outputSubdir }),
  });
  const site = await openSite(folderPath, resolution.outputDir, ignorer);
  const manifest: OutputManifest = { ...resolution, files: [], blobs: new Map(), totalBytes: 0 };

  function add(relPath: string, bytes: Uint8Array): void {
    const sha256 = createHash('sha256').update(bytes).digest('hex');
    manifest.files.push({ relPath, sha256, sizeBytes: bytes.length, contentType: contentTypeOf(relPath) });
    if (!manifest.blobs.has(sha256)) manifest.blobs.set(sha256, bytes);
    manifest.totalBytes += bytes.length;
  }

  const tooLarge: FoundFile[] = [];
  async function addFile(file: FoundFile): Promise<void> {
    if (file.stamp.sizeBytes > MAX_BLOB_BYTES) {
      tooLarge.push(file);
      return;
    }
    const bytes = await site.read(file, MAX_BLOB_BYTES);
    if (!bytes) return;
    if (manifest.totalBytes + bytes.length > maxBytes) throw failureError('output_too_large', 'siteTooLarge');
    add(file.relPath, bytes);
  }

  const allSent = new Set([...sentPictures, ...(await readSentPictureMarks(folderPath))]);
  const personal: FoundFile[] = [];
  for (const file of site.files) {
    if (await isPersonal(file, site, allSent)) personal.push(file);
    else await addFile(file);
  }
  const isUsed = createUsageCheck(
    textsOf(manifest),
    manifest.files.map(({ relPath }) => relPath),
  );
  for (const file of personal) if (isUsed(file.relPath)) await addFile(file);
  const [first, ...others] = tooLarge;
  if (first) throw tooLargeToPublish(first, others);
  if (manifest.files.length === 0) throw failureError('empty_output', 'nothingToPublish');
  if (resolution.reason === 'landing') {
    add(ENTRY_FILE, Buffer.from(buildLandingPage(manifest.files, getMainLocale())));
  }
  const names = new Set(manifest.files.map(({ relPath }) => relPath));
  for (const { relPath, sha256 } of [...manifest.files]) {
    const name = nameInPages(relPath);
    const bytes = manifest.blobs.get(sha256);
    if (names.has(name) || !bytes) continue;
    names.add(name);
    add(name, bytes);
  }
  return manifest;
}

/** Returns the texts that can refer to other files: pages, styles, scripts and data. */
function textsOf({ files, blobs }: OutputManifest): string[] {
  return files
    .filter(({ relPath }) => canNameFiles(relPath))
    .map(({ sha256 }) => decodeText(blobs.get(sha256) ?? new Uint8Array()));
}

/**
 * Returns the name by which pages request a file. macOS may store Korean names decomposed, and many disks find
 * "Index.html" for "index.html", but a web server needs the exact name.
 */
function nameInPages(relPath: string): string {
  const name = relPath.normalize('NFC');
  return name.toLowerCase() === ENTRY_FILE ? ENTRY_FILE : name;
}

function contentTypeOf(relPath: string): string {
  const extension = relPath.slice(relPath.lastIndexOf('.') + 1).toLowerCase();
  return PUBLISH_MIME_BY_EXT.get(extension) ?? 'application/octet-stream';
}

function tooLargeToPublish({ relPath: file, stamp }: FoundFile, tooLarge: readonly FoundFile[]): Error {
  const inMiB = (bytes: number) => bytes / (1024 * 1024);
  const size = inMiB(stamp.sizeBytes).toFixed(1);
  const max = inMiB(MAX_BLOB_BYTES);
  const others = tooLarge.map(({ relPath }) => relPath).join(', ');
  const message = `파일이 너무 큽니다: ${file} — ${size}MB (배포 1파일 최대 ${max}MB). 이미지를 줄이거나 압축해 주세요.`;
  const facts = { file, size, max };
  return others
    ? failureError(`${message} 그 밖의 큰 파일: ${others}`, {
        code: 'filesTooLargeToPublish',
        ...facts,
        others,
      })
    : failureError(message, { code: 'fileTooLargeToPublish', ...facts });
}
