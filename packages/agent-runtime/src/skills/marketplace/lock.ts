/*
 * Keeps the project's install records in one JSON file under `.zolt`. Reading drops what is not
 * valid, and writing stores the whole set again, so changes must not overlap. The shape check for
 * a record is shared with the transaction file, which holds a record too.
 */
import { join } from 'node:path';
import { isRecord } from '@zolt/agent-protocol/records';
import { decodeText, projectFiles } from '../../project/project-files';
import { isPlainDirectory, lstatIfExists } from '../project-mutation';
import { writeJsonAtomic } from './catalogue';
import { isVersion, VALID_CHECKSUM, VALID_MARKETPLACE_SKILL_NAME } from './package';

/** Records which version of a skill was installed from the marketplace. */
export interface MarketplaceInstallRecord {
  version: number;
  checksum: string;
  installedAt: string;
}

export const LOCK_FILE = 'skill-marketplace-lock.json';
const SCHEMA_VERSION = 1;
const MAX_LOCK_BYTES = 1024 * 1024;

/** Returns the install records by skill name. Never throws: a skill without a valid record counts as local. */
export async function readMarketplaceLock(root: string): Promise<Map<string, MarketplaceInstallRecord>> {
  const records = new Map<string, MarketplaceInstallRecord>();
  for (const [name, record] of Object.entries(await readSkills(root))) {
    // A bad entry loses only itself. Since writes start from this map, the next write also removes
    // it from the file.
    if (VALID_MARKETPLACE_SKILL_NAME.test(name) && isInstallRecord(record)) {
      const { version, checksum, installedAt } = record;
      records.set(name, { version, checksum, installedAt });
    }
  }
  return records;
}

/**
 * Sets the install record of a skill. Without `record`, removes it, and the skill counts as local. Call this only
 * inside `withProjectSkillMutation`.
 */
export async function setMarketplaceInstallRecordUnlocked(
  root: string,
  name: string,
  record?: MarketplaceInstallRecord,
): Promise<void> {
  // Two overlapping calls would both start from the same records, and the later write would drop
  // the other's change. An unreadable file counts as empty, so this write replaces it.
  const records = await readMarketplaceLock(root);
  if (record) records.set(name, record);
  else records.delete(name);
  const lock = { schemaVersion: SCHEMA_VERSION, skills: Object.fromEntries(records) };
  writeJsonAtomic(join(root, '.zolt', LOCK_FILE), lock);
}

export function recordMarketplaceInstallUnlocked(
  root: string,
  name: string,
  version: number,
  checksum: string,
): Promise<void> {
  const installedAt = new Date().toISOString();
  return setMarketplaceInstallRecordUnlocked(root, name, { version, checksum, installedAt });
}

/**
 * Checks `installedAt` only for being text, not for being a date.
 */
export function isInstallRecord(value: unknown): value is MarketplaceInstallRecord {
  return (
    isRecord(value) &&
    isVersion(value.version) &&
    typeof value.checksum === 'string' &&
    VALID_CHECKSUM.test(value.checksum) &&
    typeof value.installedAt === 'string'
  );
}

async function readSkills(root: string): Promise<Record<string, unknown>> {
  const file = join(root, '.zolt', LOCK_FILE);
  try {
    // An empty root would make the path relative to the process's current folder.
    if (root === '' || !(await isPlainDirectory(join(root, '.zolt')))) return {};
    if (!(await lstatIfExists(file))?.isFile()) return {};
    const lock: unknown = JSON.parse(
      decodeText(await projectFiles(root, () => false).read(file, MAX_LOCK_BYTES)),
    );
    // A file with another schema version gives no records at all.
    return isRecord(lock) && lock.schemaVersion === SCHEMA_VERSION && isRecord(lock.skills)
      ? lock.skills
      : {};
  } catch {
    return {};
  }
}
