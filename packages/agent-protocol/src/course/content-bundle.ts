/*
 * Validates a delivered curriculum and collects its problems as data, so that one run can report
 * many of them. The checks share one `Findings` object, and their order matters: assets come first
 * because missions look up lesson files among the recorded paths, and tables come last because
 * their keys are compared with the pack and mission ids recorded on the way. A defect that leaves
 * nothing sensible to examine ends the check of that bundle, pack, mission or asset early.
 */
import { isRecord } from '../records';
import type { ProjectPack } from './curriculum';
import { isMissionSpec } from './mission-spec';

export interface ContentAsset {
  path: string;
  /** In lower-case hex. */
  sha256: string;
  bytes: number;
}

/** A whole curriculum from the content feed. Replaces the built-in one. */
export interface ContentBundle {
  bundleVersion: 1;
  revision: string;
  /**
   * Validation only requires this to be filled; it does not compare it with a version.
   */
  minAppVersion: string;
  packs: ProjectPack[];
  /**
   * May be absent, but then every lesson path in the tables is reported as unresolved.
   */
  assets?: ContentAsset[];
  /** Tables by name, each keyed by the id of a pack, a mission or a validator. */
  tables?: Record<string, Record<string, unknown>>;
}

/**
 * `where` is a readable location such as "pack arcade / mission one", and `what` is a message in
 * Korean.
 */
export interface ContentProblem {
  where: string;
  what: string;
}

const PACK_TEXTS = ['title', 'tagline', 'learns'] as const;
const VALIDATOR_TABLES = ['VALIDATOR_LABELS', 'VALIDATOR_WHEN_FAILED'];

/** Returns the problems that keep a delivered curriculum from being used; none if it is valid. */
export function validateContentBundle(value: unknown): ContentProblem[] {
  if (!isObject(value)) return [{ where: 'bundle', what: '객체가 아니다' }];
  // The checks below assume the layout of version 1, so any other version is reported alone.
  if (value.bundleVersion !== 1) return [{ where: 'bundle.bundleVersion', what: '1 이어야 한다' }];

  const problems: ContentProblem[] = [];
  for (const field of ['revision', 'minAppVersion']) {
    if (!isFilled(value[field])) problems.push({ where: `bundle.${field}`, what: '비어 있다' });
  }
  if (!Array.isArray(value.packs) || value.packs.length === 0) {
    problems.push({ where: 'bundle.packs', what: '팩이 하나도 없다' });
    return problems;
  }

  const found: Findings = {
    problems,
    tables: isRecord(value.tables) ? value.tables : {},
    assetPaths: new Set(),
    packIds: new Set(),
    missionIds: new Set(),
  };
  checkAssets(found, Array.isArray(value.assets) ? value.assets : []);
  for (const [index, pack] of value.packs.entries()) checkPack(found, pack, index);
  checkTables(found);
  return problems;
}

/** Whether the bundle contains the file of a lesson. Asset paths may omit the prefix "__zolt/". */
export function lessonResolves(lesson: string, assetPaths: ReadonlySet<string>): boolean {
  // For example, "/__zolt/lessons/one.html" is tried as "__zolt/lessons/one.html" and then as
  // "lessons/one.html".
  const path = lesson.replace(/^\/+/, '');
  return assetPaths.has(path) || assetPaths.has(path.replace(/^__zolt\//, ''));
}

interface Findings {
  problems: ContentProblem[];
  tables: Record<string, unknown>;
  assetPaths: Set<string>;
  packIds: Set<string>;
  /** Ids of valid missions only. */
  missionIds: Set<string>;
}

function checkAssets({ problems, assetPaths }: Findings, assets: unknown[]): void {
  for (const [index, entry] of assets.entries()) {
    const { path, sha256, bytes } = isRecord(entry) ? entry : {};
    const report = (what: string) => problems.push({ where: `asset ${nameOf(path, index)}`, what });
    if (typeof path !== 'string' || !isSafePath(path)) {
      report('경로가 안전하지 않다(절대경로·.. 금지)');
      continue;
    }
    if (typeof sha256 !== 'string' || !/^[0-9a-f]{64}$/.test(sha256)) report('sha256 이 64자 hex 가 아니다');
    // The negated comparison also catches NaN, which `bytes < 0` would let through.
    if (typeof bytes !== 'number' || !(bytes >= 0)) report('bytes 가 숫자가 아니다');
    if (assetPaths.has(path)) report('같은 경로가 두 번 있다');
    // Recorded even if the hash or size is wrong, so that a lesson using this file does not cause
    // a second, misleading problem.
    assetPaths.add(path);
  }
}

function checkPack(found: Findings, value: unknown, index: number): void {
  const pack = isRecord(value) ? value : {};
  const where = `pack ${nameOf(pack.id, index)}`;
  const report = (what: string) => found.problems.push({ where, what });

  if (!isFilled(pack.id)) {
    report('id 가 비어 있다');
    return;
  }
  if (found.packIds.has(pack.id)) report('같은 팩 id 가 두 번 있다');
  // Recorded before the remaining checks, so that table entries for a pack with other defects are
  // not reported as unknown.
  found.packIds.add(pack.id);

  if (!isFilled(pack.templateId)) report('templateId 가 비어 있다');
  for (const field of PACK_TEXTS) {
    const text = pack[field];
    if (!isRecord(text) || !isFilled(text.ko) || !isFilled(text.en)) {
      found.problems.push({ where: `${where}.${field}`, what: 'ko/en 이 둘 다 필요하다' });
    }
  }

  if (!Array.isArray(pack.missions) || pack.missions.length === 0) {
    report('미션이 하나도 없다');
    return;
  }
  for (const [position, mission] of pack.missions.entries()) checkMission(found, where, mission, position);

  const units = entryOf(found.tables.PACK_UNITS, pack.id);
  // A pack without a list of units is not checked. The raw mission list is compared, so missions
  // that failed their own check still count.
  if (Array.isArray(units) && !unitsHoldMissions(units, pack.missions)) {
    report('단원이 미션 전부를 순서 그대로 한 번씩 담지 않는다 — 빠진 미션은 화면에서 사라진다');
  }
}

/**
 * Reads validators and lesson only after the guard has passed, because an invalid mission may lack
 * them. The id of such a mission stays unrecorded, so table entries for it are reported as well.
 */
function checkMission(found: Findings, packWhere: string, mission: unknown, index: number): void {
  const where = `${packWhere} / mission ${nameOf(idOf(mission), index)}`;
  const report = (what: string) => found.problems.push({ where, what });

  if (!isMissionSpec(mission)) {
    report('미션 스펙이 계약을 지키지 않는다');
    return;
  }
  if (found.missionIds.has(mission.id)) report('같은 미션 id 가 두 번 있다 — 완주 기록이 섞인다');
  found.missionIds.add(mission.id);

  for (const { id } of mission.validators) {
    // Tests for truthiness, so an empty label counts as missing, while the content of a label is
    // not examined.
    if (!entryOf(found.tables.VALIDATOR_LABELS, id)) report(`검사 ${id} 에 이름이 없다`);
  }
  const lesson = entryOf(found.tables.MISSION_LESSONS, mission.id);
  if (typeof lesson === 'string' && !lessonResolves(lesson, found.assetPaths)) {
    report(`수업 ${lesson} 이 번들 자산에 없다`);
  }
}

/**
 * Joins the lists of all units and compares them with the missions by position: ["one"], none and
 * ["two"] become one, two. The lengths must be compared as well, because `every` walks the
 * missions only and would overlook a surplus id at the end.
 */
function unitsHoldMissions(units: unknown[], missions: unknown[]): boolean {
  const listed = units.flatMap((unit) =>
    isRecord(unit) && Array.isArray(unit.missionIds) ? unit.missionIds : [],
  );
  return (
    listed.length === missions.length && missions.every((mission, index) => idOf(mission) === listed[index])
  );
}

function checkTables({ problems, tables, packIds, missionIds }: Findings): void {
  for (const [name, table] of Object.entries(tables)) {
    if (!isObject(table)) {
      problems.push({ where: `tables.${name}`, what: '객체가 아니다' });
      continue;
    }
    // Keyed by validator id. Missions may share these ids, so the tables may hold some that this bundle does not use.
    if (VALIDATOR_TABLES.includes(name)) continue;
    const knownIds = name === 'PACK_UNITS' ? packIds : missionIds;
    for (const key of Object.keys(table)) {
      if (!knownIds.has(key)) {
        problems.push({ where: `tables.${name}.${key}`, what: '이 id 를 가진 팩·미션이 번들에 없다' });
      }
    }
  }
}

function isSafePath(path: string): boolean {
  // Looks for ".." as a whole segment, so "lessons/../x" is refused but "lessons/..x" is not.
  return (
    path !== '' && !path.includes('\0') && !/^(\/|[a-z]:)/i.test(path) && !path.split('/').includes('..')
  );
}

/** Names an entry in a problem by its id or path, or else by its position in the list, such as "#2". */
function nameOf(id: unknown, index: number): string {
  return typeof id === 'string' ? id : `#${index + 1}`;
}

function idOf(entry: unknown): unknown {
  return isRecord(entry) ? entry.id : undefined;
}

/** Reads own entries only, because the id "constructor" would otherwise find an inherited member. */
function entryOf(table: unknown, id: string): unknown {
  return isObject(table) && Object.hasOwn(table, id) ? table[id] : undefined;
}

function isFilled(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '';
}

/**
 * Also true for arrays, whose keys are then "0", "1" and so on.
 */
function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}
