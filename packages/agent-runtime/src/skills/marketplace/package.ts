/*
 * Turns unknown JSON into a checked package, or throws. The summary is checked first, then the
 * files, then the checksum over both paths and contents, and last that SKILL.md says the same as
 * the summary. Catalogue entries use the summary check alone, and installed folders use the file
 * checks and the checksum. The results are new objects that hold only the known fields.
 */
import { createHash } from 'node:crypto';
import { failureError } from '@zolt/agent-protocol/failures';
import { isRecord } from '@zolt/agent-protocol/records';
import { isPortablePath } from '../../portable-path';
import { SKILL_FILE } from '../skill-folder';
import { parseSkillMarkdown } from '../skill-markdown';

/** A published skill as the catalogue lists it. */
export interface MarketplaceSkillSummary {
  name: string;
  description: string;
  whenToUse?: string;
  version: number;
  /** Checksum of this version's files. */
  checksum: string;
}

export interface MarketplaceFile {
  /** Relative to the skill's folder, with "/" between the segments. */
  path: string;
  contentBase64: string;
}

export interface MarketplacePackage extends MarketplaceSkillSummary {
  /** Sorted by path. */
  files: MarketplaceFile[];
}

/**
 * Allows 1 to 64 characters: a first one, up to 62 in the middle, and a last one. "a" and "a-b"
 * match, "-a" and "a-" do not.
 */
export const VALID_MARKETPLACE_SKILL_NAME = /^[a-z0-9](?:[a-z0-9-]{0,62}[a-z0-9])?$/;
export const VALID_CHECKSUM = /^[0-9a-f]{64}$/;
export const RESERVED_PLATFORM_SKILL_NAMES: readonly string[] = ['zolt-platform', 'image'];
export const MAX_SKILL_FILES = 100;
export const MAX_FILE_BYTES = 1024 * 1024;
export const MAX_SKILL_MD_BYTES = 256 * 1024;
/**
 * Counts decoded bytes. Three files of 1 MiB just fit, so large files reach this limit long before
 * the limit of 100 files.
 */
export const MAX_PACKAGE_BYTES = 3 * 1024 * 1024;
const MAX_DESCRIPTION_CHARS = 2_000;
const MAX_WHEN_TO_USE_CHARS = 4_000;

/** Validates a package, including its checksum. Throws at the first problem. */
export function normalizePackage(value: unknown): MarketplacePackage {
  if (!isRecord(value)) throw damaged('스킬 패키지 응답이 올바르지 않습니다.');
  // The service may wrap the package in `skill`; the cache file holds it bare.
  const content = isRecord(value.skill) ? value.skill : value;
  const summary = normalizeSummary(content);
  const files = normalizeMarketplaceFiles(content.files);
  if (marketplacePackageChecksum(files) !== summary.checksum) {
    throw damaged(`스킬 패키지 무결성 검증에 실패했습니다: ${summary.name}`);
  }
  assertSameSkill(summary, files);
  return { ...summary, files };
}

export function normalizeSummary(value: unknown): MarketplaceSkillSummary {
  if (!isRecord(value)) throw damaged('스킬 카탈로그 항목이 올바르지 않습니다.');
  const name = textOf(value.name);
  const description = textOf(value.description).trim();
  const whenToUse = textOf(value.whenToUse).trim();
  const checksum = textOf(value.checksum);
  const { version } = value;
  // Messages end with the name as received, even if the name itself is the problem.
  const require = (condition: boolean, problem: string) => {
    if (!condition) throw damaged(`${problem}: ${name}`);
  };
  require(VALID_MARKETPLACE_SKILL_NAME.test(name), '잘못된 마켓플레이스 스킬 이름');
  require(!RESERVED_PLATFORM_SKILL_NAMES.includes(
    name,
  ), '플랫폼 스킬 이름은 마켓플레이스에서 사용할 수 없습니다');
  require(description !== '' && description.length <= MAX_DESCRIPTION_CHARS, '잘못된 마켓플레이스 스킬 설명');
  require(whenToUse.length <= MAX_WHEN_TO_USE_CHARS, '잘못된 마켓플레이스 스킬 사용 조건');
  // Not done with `require`, which would leave the type of `version` unknown.
  if (!isVersion(version)) throw damaged(`잘못된 마켓플레이스 스킬 버전: ${name}`);
  require(VALID_CHECKSUM.test(checksum), '잘못된 마켓플레이스 스킬 체크섬');
  // An empty condition is left out, and `assertSameSkill` reads the missing field as empty again.
  return { name, description, ...(whenToUse !== '' && { whenToUse }), version, checksum };
}

export function normalizeMarketplaceFiles(value: unknown): MarketplaceFile[] {
  if (!Array.isArray(value) || value.length === 0) throw damaged('스킬 패키지에 파일이 없습니다.');
  if (value.length > MAX_SKILL_FILES) throw damaged('스킬 패키지의 파일 수가 너무 많습니다.');
  const seen = new Set<string>();
  let totalBytes = 0;
  const files = value.map((file: unknown) => {
    if (!isRecord(file)) throw damaged('스킬 파일 정보가 올바르지 않습니다.');
    const path = validateRelativeSkillPath(file.path);
    // Some file systems ignore case: `a` and `A` would be the same file there.
    if (seen.has(path.toLowerCase())) throw damaged(`스킬 패키지에 중복 파일이 있습니다: ${path}`);
    // Shared by all rounds of `map`, as `totalBytes` is, so each file is checked against those
    // before it.
    seen.add(path.toLowerCase());
    const { contentBase64 } = file;
    if (typeof contentBase64 !== 'string') throw new Error(`스킬 파일 인코딩이 올바르지 않습니다: ${path}`);
    totalBytes += canonicalBase64(contentBase64, path).length;
    if (totalBytes > MAX_PACKAGE_BYTES) throw damaged('스킬 패키지 전체 크기가 너무 큽니다.');
    return { path, contentBase64 };
  });
  if (!files.some(({ path }) => path === SKILL_FILE)) throw damaged('스킬 패키지에 SKILL.md가 없습니다.');
  // Sorts the array that `map` made, so the caller's list keeps its order.
  return files.sort(byKey('path'));
}

/**
 * The hash covers the JSON text, so `path` must stay before `contentBase64`. Copying the entries
 * removes other fields and leaves the caller's array unsorted.
 */
export function marketplacePackageChecksum(files: readonly MarketplaceFile[]): string {
  const records = files.map(({ path, contentBase64 }) => ({ path, contentBase64 })).sort(byKey('path'));
  return createHash('sha256').update(JSON.stringify(records)).digest('hex');
}

export function validateRelativeSkillPath(path: unknown): string {
  if (typeof path !== 'string' || path === '') throw damaged('스킬 파일 경로가 올바르지 않습니다.');
  if (!isPortablePath(path)) throw damaged(`허용되지 않는 스킬 파일 경로: ${path}`);
  return path;
}

/** Decodes base64. Throws if encoding the bytes again would give another text. */
export function canonicalBase64(text: string, path: string): Buffer {
  const bytes = Buffer.from(text, 'base64');
  // `Buffer.from` skips what it cannot decode. A text such as 'YWI' would pass, but its checksum
  // could not match one computed from the installed bytes, which encode as 'YWI='.
  if (bytes.toString('base64') !== text) throw damaged(`스킬 파일 인코딩이 올바르지 않습니다: ${path}`);
  if (bytes.length > MAX_FILE_BYTES) throw damaged(`스킬 파일 크기가 허용 범위를 벗어났습니다: ${path}`);
  return bytes;
}

/**
 * Refuses 0, 2.5 and the text "3".
 */
export function isVersion(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 1;
}

/** Compares texts by their character codes, so that every system sorts them alike. */
export function byKey<Key extends string>(key: Key) {
  // Gives 1, 0 or -1. 'SKILL.md' comes before 'lib/a.js', because "S" is 83 and "l" is 108.
  // Another order would change the checksum.
  return (a: Record<Key, string>, b: Record<Key, string>) =>
    Number(a[key] > b[key]) - Number(a[key] < b[key]);
}

/** Throws if SKILL.md differs from the summary: the student must see the description that the agent will follow. */
function assertSameSkill(summary: MarketplaceSkillSummary, files: readonly MarketplaceFile[]): void {
  const { name, description, whenToUse = '' } = summary;
  const fail = (problem: string) => damaged(`${problem}: ${name}`);
  const content = files.find(({ path }) => path === SKILL_FILE)?.contentBase64 ?? '';
  const bytes = Buffer.from(content, 'base64');
  if (bytes.length > MAX_SKILL_MD_BYTES) throw fail('SKILL.md가 너무 큽니다');
  let text: string;
  try {
    // Without `fatal`, bad bytes would silently become U+FFFD. One found by the next check was
    // therefore in the file itself.
    text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    throw fail('SKILL.md가 유효한 UTF-8이 아닙니다');
  }
  if (/[\0\uFFFD]/.test(text)) throw fail('SKILL.md에 허용되지 않는 문자가 있습니다');

  const frontMatter = parseSkillMarkdown(text)?.frontMatter;
  // A missing key and missing front matter both read as empty. A file without front matter thus
  // fails on its name, which cannot be empty in the summary.
  const read = (key: string) => frontMatter?.get(key)?.trim() ?? '';
  // A missing or empty `platform` counts as false, and so does "False". Any other value, such as
  // "TRUE" or "no", is refused.
  const isSame =
    read('name') === name &&
    read('description') === description &&
    (read('platform') || 'false').toLowerCase() === 'false';
  if (!isSame) throw fail('SKILL.md 정보가 카탈로그와 일치하지 않습니다');
  if (read('when_to_use') !== whenToUse) throw fail('SKILL.md 사용 조건이 카탈로그와 일치하지 않습니다');
}

/**
 * Does not convert other types: a numeric name becomes empty and fails its pattern, while a
 * numeric `whenToUse` counts as absent.
 */
function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/** Every problem has the same failure code, because the student can fix none of them. */
function damaged(problem: string): Error {
  return failureError(problem, 'skillDamaged');
}
