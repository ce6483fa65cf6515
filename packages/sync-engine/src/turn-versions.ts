import type { FileVersionRecord } from './platform/platform-records';
import type { CapturedFiles } from './project/folder-capture';
import { type BaseManifest, readBaseManifest, readOpenTurn, writeOpenTurn } from './project/workspace-store';
import { isPassing } from './sync-errors';
import type { VersionDetails } from './versions';

/** The version from before or after a turn of the agent. */
export interface TurnVersion extends Pick<FileVersionRecord, 'createdAt' | 'parentVersionId'> {
  versionId: string;
  sourceTurnId: string;
  /** "pre_ai_turn_guard" or "ai_turn". */
  source: string;
}

/** How the project was at the beginning or the end of a turn, still to become a version. */
export interface TurnMoment {
  details: VersionDetails;
  files: CapturedFiles;
}

/**
 * Keeps a version from before and after each turn of the agent. A turn stays open until the platform has them: without
 * them a push would replace the only copy of how the project was before.
 */
export interface TurnVersions {
  readonly isWaiting: boolean;
  /** Makes the versions that are missing, this one last, and gives it; null when nothing has changed. */
  add(moment: TurnMoment): Promise<FileVersionRecord | null>;
  /** The same for those that are missing already. Fails as long as the platform does not answer. */
  settle(): Promise<void>;
  /** A turn that runs, and of whose changes there is no version yet. */
  findUnversioned(): string | undefined;
  /** For every other version that is made meanwhile. */
  note(version: FileVersionRecord): void;
}

export interface TurnVersionsOptions {
  folder: string;
  capture(): Promise<CapturedFiles>;
  record(details: VersionDetails, files: CapturedFiles): Promise<FileVersionRecord | null>;
  tell(version: TurnVersion): void;
}

interface OpenTurn {
  /** The version of how the project was before the turn. */
  before?: string | null | undefined;
  /** The first one since. */
  first?: FileVersionRecord;
}

export function createTurnVersions({ folder, capture, record, tell }: TurnVersionsOptions): TurnVersions {
  const moments: TurnMoment[] = [];
  const turns = new Map<string, OpenTurn>();

  async function settle(): Promise<FileVersionRecord | null> {
    if (moments.length === 0 && turns.size === 0) await takeUpOpenTurn();
    let version: FileVersionRecord | null = null;
    for (let moment = moments[0]; moment; moment = moments[0]) {
      await writeOpenTurn(folder, moment.details.turnId);
      try {
        version = await unlessRefused(moment.details.source, record(moment.details, moment.files));
      } catch (error) {
        moment.files = compact(moment.files, await readBaseManifest(folder));
        throw error;
      }
      moments.shift();
      if (moment.details.source === 'ai_turn') end(moment.details.turnId, version);
      else begin(moment.details.turnId, version);
      if (moments.length === 0 && turns.size === 0) await writeOpenTurn(folder, undefined);
    }
    return version;
  }

  /** The app may have been closed while a turn ran, or while the platform did not answer. */
  async function takeUpOpenTurn(): Promise<void> {
    const turnId = await readOpenTurn(folder);
    if (turnId !== undefined) {
      moments.push({ details: { source: 'ai_turn', turnId }, files: await capture() });
    }
  }

  function begin(turnId: string, version: FileVersionRecord | null): void {
    turns.set(turnId, { before: version?.id });
    if (version) tellOf(version, 'pre_ai_turn_guard', turnId, version.parentVersionId);
  }

  function end(turnId: string, version: FileVersionRecord | null): void {
    const { before, first } = turns.get(turnId) ?? {};
    turns.delete(turnId);
    for (const other of turns.keys()) turns.set(other, {}); // one turn at a time changes files
    const last = version ?? first; // a long turn's changes may all have been pushed before its end
    if (last) tellOf(last, 'ai_turn', turnId, before ?? last.parentVersionId);
  }

  function tellOf(
    { id, createdAt }: FileVersionRecord,
    source: string,
    sourceTurnId: string,
    parentVersionId: string | null,
  ): void {
    tell({ versionId: id, parentVersionId, sourceTurnId, source, createdAt });
  }

  return {
    get isWaiting() {
      return moments.length > 0;
    },
    add(moment) {
      moments.push(moment);
      return settle();
    },
    async settle() {
      await settle();
    },
    findUnversioned: () => [...turns].find(([, { first }]) => !first)?.[0],
    note(version) {
      for (const turn of turns.values()) {
        if (turn.first) continue;
        turn.first = version;
        turn.before ??= version.parentVersionId;
      }
    },
  };
}

/** Null for a version that the platform refuses, or that cannot be made here: sync must not wait for it for ever. */
export async function unlessRefused<T>(source: string, making: Promise<T>): Promise<T | null> {
  try {
    return await making;
  } catch (error) {
    if (isPassing(error)) throw error;
    console.warn(`[sync] ${source} snapshot failed`, error);
    return null;
  }
}

/** It may wait for hours: bytes are read again from the disk, and no version holds what is as the last sync left it. */
function compact({ files }: CapturedFiles, { files: lastSync }: BaseManifest): CapturedFiles {
  return {
    files: files.map((file) => {
      const { snapshot, ...place } = file;
      const isNeeded = typeof snapshot?.content === 'string' && file.hash !== lastSync[file.relPath]?.hash;
      return isNeeded ? file : place;
    }),
  };
}
