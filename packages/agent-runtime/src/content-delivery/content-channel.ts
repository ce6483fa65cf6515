import { existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { type ContentBundle, validateContentBundle } from '@zolt/agent-protocol/course/content-bundle';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { isRecord } from '@zolt/agent-protocol/records';
import { followRedirects } from '@zolt/runner-core/follow-redirects';
import { serviceAddress, timeLimit } from '../service-client';
import { isProtectedUrl } from '../web-url';
import { installContentAssets } from './content-assets';

/** The last delivered curriculum, which the app uses from its next start on. */
export interface InstalledContent {
  bundle: ContentBundle;
  revision: string;
  /** Folder of the curriculum's starter projects and lessons. Null if none were delivered. */
  assetsDir: string | null;
}

export interface ContentSyncOptions {
  /** URL of the agent's cloud service, which hosts the content feed. */
  baseUrl: string;
  appVersion: string;
  userDataDir: string;
  /** Limit for each request, not for the whole sync. */
  timeoutMs?: number;
  fetchImpl?: typeof fetch;
}

export type ContentSyncOutcome =
  | { status: 'installed' | 'unchanged'; revision: string }
  | { status: 'skipped'; reason: 'app_too_old'; revision: string; minAppVersion: string }
  | { status: 'failed'; reason: 'network' | 'invalid' | 'too_large'; detail: string };

export const DIR = 'content-channel';
export const CURRENT = 'current.json';
export const DEFAULT_TIMEOUT_MS = 8_000;
/** Despite their names, `MAX_BUNDLE_BYTES` and `MAX_ASSETS_BYTES` count characters of the downloaded JSON. */
export const MAX_BUNDLE_BYTES = 8 * 1024 * 1024;
export const MAX_ASSETS_BYTES = 32 * 1024 * 1024;
const ASSETS = 'assets';
/** Holds a complete download until it replaces the installed curriculum. */
const READY = 'ready';
const PLATFORM_NAMES: Partial<Record<NodeJS.Platform, string>> = { darwin: 'mac', win32: 'win' };

/**
 * Downloads and installs the newest curriculum. Never throws: after a failed download, the installed curriculum stays
 * in use.
 */
export async function syncContent(options: ContentSyncOptions): Promise<ContentSyncOutcome> {
  try {
    return await installNewest(options);
  } catch (error) {
    const reason = error instanceof FeedFailure ? error.reason : 'invalid';
    return { status: 'failed', reason, detail: errorMessageOf(error) };
  }
}

/** Returns null if no valid curriculum is installed. */
export function readInstalledContent(userDataDir: string): InstalledContent | null {
  try {
    const bundle = JSON.parse(readFileSync(join(userDataDir, DIR, CURRENT), 'utf8')) as ContentBundle;
    if (validateContentBundle(bundle).length > 0) return null;
    const assetsDir = contentAssetsDir(userDataDir);
    const hasAssets = Boolean(bundle.assets?.length) && existsSync(assetsDir);
    return { bundle, revision: bundle.revision, assetsDir: hasAssets ? assetsDir : null };
  } catch {
    return null; // not installed yet, or damaged: the next sync downloads the curriculum again
  }
}

/** Folder of the delivered starter projects and lessons. May not exist. */
export function contentAssetsDir(userDataDir: string): string {
  return join(userDataDir, DIR, ASSETS);
}

/** Completes an interrupted install. Call this when the app starts, before anything reads the content. */
export function finishContentInstall(userDataDir: string): void {
  const dir = join(userDataDir, DIR);
  const ready = join(dir, READY);
  if (!existsSync(ready)) return;
  try {
    for (const name of readdirSync(ready)) replaceWhole(join(dir, name), join(ready, name));
    rmSync(ready, { recursive: true });
  } catch (error) {
    console.warn('[ZOLT] the new curriculum waits for the next start:', error);
  }
}

export function satisfiesMinVersion(appVersion: string, minVersion: string): boolean {
  const [app, min] = [appVersion, minVersion].map((version) =>
    (version.split('-', 1)[0] ?? '').split('.').map((piece) => Number.parseInt(piece, 10) || 0),
  ) as [number[], number[]];
  for (let index = 0; index < Math.max(app.length, min.length); index += 1) {
    const difference = (app[index] ?? 0) - (min[index] ?? 0);
    if (difference !== 0) return difference > 0;
  }
  return true;
}

class FeedFailure extends Error {
  constructor(
    readonly reason: 'network' | 'too_large',
    detail: string,
  ) {
    super(detail);
  }
}

async function installNewest(options: ContentSyncOptions): Promise<ContentSyncOutcome> {
  const { appVersion, userDataDir } = options;
  finishContentInstall(userDataDir);
  const revision = revisionOf(await getJson(options, 'latest'));
  if (readInstalledContent(userDataDir)?.revision === revision) return { status: 'unchanged', revision };

  const bundle = checkBundle(await getJson(options, revision, { tooLarge: revision }), revision);
  const { minAppVersion, assets = [] } = bundle;
  if (!satisfiesMinVersion(appVersion, minAppVersion)) {
    return { status: 'skipped', reason: 'app_too_old', revision, minAppVersion };
  }
  const tooLarge = `${revision} 자산`;
  const payload =
    assets.length > 0
      ? assetListOf(await getJson(options, `${revision}-assets`, { maxChars: MAX_ASSETS_BYTES, tooLarge }))
      : null;
  install(userDataDir, bundle, payload);
  return { status: 'installed', revision };
}

function revisionOf(pointer: unknown): string {
  const revision = isRecord(pointer) ? pointer.revision : undefined;
  if (typeof revision !== 'string' || !revision.trim()) throw new Error('포인터에 revision 이 없다');
  if (!/^[\w.-]+$/.test(revision)) throw new Error('revision 모양이 허용되지 않는다');
  return revision;
}

function checkBundle(value: unknown, revision: string): ContentBundle {
  const problems = validateContentBundle(value).slice(0, 3);
  if (problems.length > 0) {
    throw new Error(problems.map(({ where, what }) => `${where} — ${what}`).join(' / '));
  }
  const bundle = value as ContentBundle;
  if (bundle.revision !== revision) throw new Error('포인터와 번들의 revision 이 다르다');
  return bundle;
}

function assetListOf(payload: unknown): unknown[] {
  if (!isRecord(payload) || !Array.isArray(payload.assets)) throw new Error('자산 본문이 목록이 아니다');
  return payload.assets;
}

/** Synchronous, so that no reader sees a mix of old and new content. */
function install(userDataDir: string, bundle: ContentBundle, payload: unknown[] | null): void {
  const next = join(userDataDir, DIR, 'next');
  const ready = join(userDataDir, DIR, READY);
  try {
    rmSync(next, { recursive: true, force: true });
    mkdirSync(next, { recursive: true });
    if (payload) installContentAssets(join(next, ASSETS), bundle.assets ?? [], payload);
    writeFileSync(join(next, CURRENT), JSON.stringify(bundle));
    renameSync(next, ready);
    finishContentInstall(userDataDir);
  } finally {
    rmSync(next, { recursive: true, force: true });
  }
}

/**
 * Replaces a file or folder by renaming, which succeeds or fails as a whole. A deletion could stop halfway at a file in
 * use.
 */
function replaceWhole(path: string, successor: string): void {
  const old = `${path}.old`;
  rmSync(old, { recursive: true, force: true });
  if (existsSync(path)) renameSync(path, old);
  try {
    renameSync(successor, path);
  } catch (error) {
    if (existsSync(old)) renameSync(old, path);
    throw error;
  }
  rmSync(old, { recursive: true, force: true });
}

interface BodyLimit {
  maxChars?: number;
  /** Detail of the `too_large` failure. If undefined, a body above the limit counts as a network failure. */
  tooLarge?: string;
}

async function getJson(
  { baseUrl, appVersion, timeoutMs = DEFAULT_TIMEOUT_MS, fetchImpl = fetch }: ContentSyncOptions,
  name: string,
  { maxChars = MAX_BUNDLE_BYTES, tooLarge }: BodyLimit = {},
): Promise<unknown> {
  try {
    const response = await fetchProtected(
      serviceAddress(baseUrl, `/updates/content/${name}.json`),
      fetchImpl,
      {
        headers: contentRequestHeaders(appVersion),
        signal: timeLimit(timeoutMs),
      },
    );
    if (!response.ok) throw new Error(`HTTP ${response.status}`);
    const text = await readText(response, maxChars);
    if (text === undefined && tooLarge) throw new FeedFailure('too_large', tooLarge);
    if (text === undefined) throw new Error('too_large');
    return JSON.parse(text);
  } catch (error) {
    throw error instanceof FeedFailure ? error : new FeedFailure('network', errorMessageOf(error));
  }
}

/**
 * Accepts only HTTPS and local URLs, also after redirects. The app runs downloaded code (the checks of a starter
 * project), and only the connection proves where that code comes from.
 */
async function fetchProtected(
  address: string,
  fetchImpl: typeof fetch,
  init: RequestInit,
): Promise<Response> {
  const { url, response } = await followRedirects(address, isProtectedUrl, init, fetchImpl);
  if (!response) throw new Error(`not a protected address: ${url}`);
  return response;
}

function contentRequestHeaders(appVersion: string): Record<string, string> {
  return {
    'x-zolt-app-version': appVersion,
    'x-zolt-platform': PLATFORM_NAMES[process.platform] ?? process.platform,
  };
}

/** Stops reading and returns undefined once the body exceeds the limit. */
async function readText(response: Response, maxChars: number): Promise<string | undefined> {
  const decoder = new TextDecoder();
  let text = '';
  for await (const bytes of response.body ?? []) {
    text += decoder.decode(bytes, { stream: true });
    if (text.length > maxChars) return undefined;
  }
  return text + decoder.decode();
}
