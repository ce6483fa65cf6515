import { randomUUID } from 'node:crypto';
import { mkdirSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { failureError } from '@zolt/agent-protocol/failures';
import { isRecord } from '@zolt/agent-protocol/records';
import { sha256 } from '../../accounts/account-store';
import { mt } from '../../i18n/main-texts';
import { callService, type ServiceAccess } from '../../service-client';
import { replaceFile } from '../../storage/replace-file';
import {
  byKey,
  type MarketplacePackage,
  type MarketplaceSkillSummary,
  normalizePackage,
  normalizeSummary,
} from './package';

export interface MarketplaceOptions extends ServiceAccess {
  /** The local key of the signed-in account, or empty. */
  accountScope: string;
  userDataDir: string;
}

export interface MarketplaceCatalog {
  source: 'remote' | 'cache' | 'unavailable';
  /** Sorted by name. */
  skills: MarketplaceSkillSummary[];
}

export const REQUEST_TIMEOUT_MS = 10_000;
export const MAX_MARKETPLACE_RESPONSE_BYTES = 4 * 1024 * 1024 + 256 * 1024;
export const FALLBACK_CATALOG_TTL_MS = 30_000;
const SKILLS_PATH = '/api/zolt-agent/skills';

/**
 * Catalogues that were returned after a failed request, by cache file. Reused for a short time instead of sending
 * another request.
 */
const recentFallbackCatalogs = new Map<string, { catalog: MarketplaceCatalog; expiresAt: number }>();

/** Falls back to the last cached catalogue, then to an empty one. Never throws. */
export async function loadMarketplaceCatalog(
  options: MarketplaceOptions,
  { forceRefresh = false }: { forceRefresh?: boolean } = {},
): Promise<MarketplaceCatalog> {
  if (options.token === '') return { source: 'unavailable', skills: [] };
  const cacheFile = join(marketplaceCacheDir(options), 'catalog.json');
  const recent = recentFallbackCatalogs.get(cacheFile);
  if (!forceRefresh && recent && Date.now() < recent.expiresAt) return recent.catalog;
  recentFallbackCatalogs.delete(cacheFile);
  try {
    const skills = normalizeCatalog(await fetchJson(SKILLS_PATH, options));
    keepCopy(cacheFile, { skills });
    return { source: 'remote', skills };
  } catch {
    const catalog = await readCachedCatalog(cacheFile);
    recentFallbackCatalogs.set(cacheFile, { catalog, expiresAt: Date.now() + FALLBACK_CATALOG_TTL_MS });
    return catalog;
  }
}

/** Returns exactly the version that the catalogue lists, or throws. */
export async function getMarketplacePackage(
  listing: MarketplaceSkillSummary,
  options: MarketplaceOptions,
): Promise<MarketplacePackage> {
  if (options.token === '') throw failureError('not_signed_in', 'projectsLoading');
  const { name, version, checksum } = listing;
  const isListed = (found: MarketplacePackage) =>
    found.name === name && found.version === version && found.checksum === checksum;
  const cacheFile = join(marketplaceCacheDir(options), 'packages', name, `${checksum}.json`);
  try {
    const cached = normalizePackage(await readJson(cacheFile));
    if (isListed(cached)) return cached;
  } catch {
    // The package is not cached yet, or the file is damaged: download it.
  }
  const answer = await fetchJson(`${SKILLS_PATH}/${encodeURIComponent(name)}`, options).catch(sayUnreachable);
  const fetched = normalizePackage(answer);
  if (!isListed(fetched))
    throw failureError('스킬 카탈로그와 패키지 버전이 일치하지 않습니다.', 'skillDamaged');
  keepCopy(cacheFile, fetched);
  return fetched;
}

export function normalizeCatalog(value: unknown): MarketplaceSkillSummary[] {
  if (!isRecord(value) || !Array.isArray(value.skills)) {
    throw failureError('스킬 카탈로그 응답이 올바르지 않습니다.', 'skillDamaged');
  }
  const skills = value.skills.map(normalizeSummary).sort(byKey('name'));
  const repeated = skills.find(({ name }, index) => name === skills[index + 1]?.name);
  if (repeated) throw failureError(`스킬 카탈로그에 중복 이름이 있습니다: ${repeated.name}`, 'skillDamaged');
  return skills;
}

/** Each server and account has a cache of its own. */
export function marketplaceCacheDir({
  baseUrl,
  token,
  accountScope,
  userDataDir,
}: MarketplaceOptions): string {
  if (token === '') throw failureError('not_signed_in', 'projectsLoading');
  const scope = accountScope.trim() || sha256(token);
  return join(userDataDir, 'skill-marketplace', sha256(`${baseUrl.replace(/\/+$/, '')}\0${scope}`));
}

export async function fetchJson(path: string, options: MarketplaceOptions): Promise<unknown> {
  if (options.token === '') throw failureError('not_signed_in', 'projectsLoading');
  const response = await callService(options, path, { timeoutMs: REQUEST_TIMEOUT_MS });
  if (!response.ok) throw failureError(`marketplace_http_${response.status}`, 'serviceTrouble');
  if (Number(response.headers.get('Content-Length')) > MAX_MARKETPLACE_RESPONSE_BYTES) {
    await response.body?.cancel();
    throw failureError('marketplace_response_too_large', 'serviceTrouble');
  }
  if (!response.body) throw failureError('marketplace_empty_response', 'serviceTrouble');
  const chunks: Uint8Array[] = [];
  let size = 0;
  for await (const chunk of response.body) {
    size += chunk.length;
    if (size > MAX_MARKETPLACE_RESPONSE_BYTES)
      throw failureError('marketplace_response_too_large', 'serviceTrouble');
    chunks.push(chunk);
  }
  let text: string;
  try {
    text = new TextDecoder('utf-8', { fatal: true }).decode(Buffer.concat(chunks));
  } catch {
    throw failureError('marketplace_response_invalid_utf8', 'serviceTrouble');
  }
  return JSON.parse(text);
}

/** Replaces the technical error of a lost or slow connection with a message for the student, and throws it. */
function sayUnreachable(error: unknown): never {
  const isUnreachable = error instanceof TypeError || error instanceof DOMException;
  throw isUnreachable
    ? failureError(mt('error.skillsUnreachable'), 'skillsUnreachable', { cause: error })
    : error;
}

/** Gives the temporary file a random name: in a project folder, a predictable name could be a link to another file. */
export function writeJsonAtomic(path: string, value: unknown): void {
  mkdirSync(dirname(path), { recursive: true });
  replaceFile(path, JSON.stringify(value), { fresh: `${path}.${randomUUID()}.tmp` });
}

async function readCachedCatalog(cacheFile: string): Promise<MarketplaceCatalog> {
  try {
    return { source: 'cache', skills: normalizeCatalog(await readJson(cacheFile)) };
  } catch {
    return { source: 'unavailable', skills: [] };
  }
}

function keepCopy(path: string, value: unknown): void {
  try {
    writeJsonAtomic(path, value);
  } catch {
    // Without the copy, the next call downloads the data again.
  }
}

async function readJson(path: string): Promise<unknown> {
  return JSON.parse(await readFile(path, 'utf8'));
}
