import { isContentRefused, QarnApiError } from './platform/platform-client';
import type { FileVersionRecord } from './platform/platform-records';
import type { CapturedFiles, FolderReader } from './project/folder-capture';
import { type BaseManifest, readBaseManifest, readOpenTurn, writeOpenTurn } from './project/workspace-store';
import type { VersionDetails } from './versions';

/** The version from before or after a turn of the agent. */
export interface TurnVersion extends Pick<FileVersionRecord, 'createdAt' | 'parentVersionId'> {
  versionId: string;
  sourceTurnId: string;
  /** "pre_ai_turn_guard" or "ai_turn". */
  source: string;
}

/** The beginning or the end of a turn. */
export interface TurnMoment {
  readonly details: VersionDetails;
  /** How the project was then; nothing where its folder could not be read. */
  files: Promise<CapturedFiles | undefined>;
  /** Missing until it is made; null when nothing has changed. */
  version?: FileVersionRecord | null;
}

/**
 * Keeps a version from before and after each turn of the agent. A turn stays open until the platform has them: without
 * them a push would replace the only copy of how the project was before.
 */
export interface TurnVersions {
  readonly isWaiting: boolean;
  /** Looks at the folder at once, whatever else goes on. The version is made when somebody settles. */
  add(details: VersionDetails): TurnMoment;
  /** Makes the versions that are missing, or those up to a moment. Fails as long as the platform does not answer. */
  settle(last?: TurnMoment): Promise<void>;
  /** Gives the files that a push may send: versions lead back to before whatever the agent has changed. */
  look(): Promise<CapturedFiles>;
  /** The same without large files, which take long to read. None while a turn is open: versions take long, too. */
  glance(): Promise<CapturedFiles | undefined>;
  /** For every other version that is made meanwhile. */
  note(version: FileVersionRecord): void;
}

export interface TurnVersionsOptions {
  folder: string;
  capture: FolderReader['capture'];
  record(details: VersionDetails, files: CapturedFiles): Promise<FileVersionRecord | null>;
  tell(version: TurnVersion): void;
}

interface OpenTurn {
  /** The version of how the project was before the turn. Null when the platform's files showed that already. */
  before?: FileVersionRecord | null;
  /** The first one since. */
  first?: FileVersionRecord;
}

export function createTurnVersions({ folder, capture, record, tell }: TurnVersionsOptions): TurnVersions {
  const moments: TurnMoment[] = [];
  const turns = new Map<string, OpenTurn>();
  /** The hashes of the project's files, by path, as the last version shows them, or as they were before the turn. */
  let kept: ReadonlyMap<string, string> = new Map();
  /** The app may have been closed while a turn ran, or while the platform did not answer. */
  const lastRun = readOpenTurn(folder).then((turnId) => {
    if (turnId !== undefined) moments.unshift(lookNow({ source: 'ai_turn', turnId }));
  });
  let noted = lastRun;
  const isOpen = () => moments.length > 0 || turns.size > 0;

  function lookNow(details: VersionDetails): TurnMoment {
    const looking = capture({ withTexts: true }).catch((error) => {
      console.warn(`[sync] no look for the ${details.source} snapshot`, error);
      return undefined; // it may have been moved away for a moment, and sync goes on once it is back
    });
    const last = moments.at(-1);
    return { details, files: last ? shareContent(looking, last.files) : looking };
  }

  /** One after another, for all write one file. It counts only if the app ends before the turn has its versions. */
  function noteOpenTurn(turnId: string | undefined): Promise<void> {
    noted = noted.then(() => writeOpenTurn(folder, turnId)).catch(() => undefined);
    return noted;
  }

  async function settle(last?: TurnMoment): Promise<void> {
    await lastRun;
    for (let moment = moments[0]; moment && last?.version === undefined; moment = moments[0]) {
      const { source, turnId } = moment.details;
      const files = await moment.files;
      const hasChanges = files !== undefined && !isKept(files);
      try {
        moment.version = files ? await keep(moment.details, files) : null;
      } catch (error) {
        moment.files = Promise.resolve(files && compact(files, await readBaseManifest(folder)));
        throw error;
      }
      moments.shift();
      if (source === 'ai_turn') end(turnId, moment.version, hasChanges);
      else begin(turnId, moment.version);
      if (!isOpen()) await noteOpenTurn(undefined);
    }
  }

  async function keep(details: VersionDetails, captured: CapturedFiles): Promise<FileVersionRecord | null> {
    const version = await unlessRefused(details.source, record(details, captured));
    // What no version shows of a turn must still count as a change at its end.
    if (version || details.source !== 'ai_turn') {
      kept = new Map(captured.files.map(({ relPath, hash }) => [relPath, hash]));
    }
    return version;
  }

  function isKept({ files }: CapturedFiles): boolean {
    return files.length === kept.size && files.every(({ relPath, hash }) => kept.get(relPath) === hash);
  }

  async function look(): Promise<CapturedFiles> {
    await settle();
    const [turnId] = turns.keys();
    const captured = await capture({ withTexts: turnId !== undefined });
    if (moments.length > 0) return look(); // it may show what a turn has changed that began meanwhile
    if (turnId !== undefined && !isKept(captured)) await keep({ source: 'ai_turn', turnId }, captured);
    return captured;
  }

  function begin(turnId: string, version: FileVersionRecord | null): void {
    turns.set(turnId, { before: version });
    if (version) tellOf(version, 'pre_ai_turn_guard', turnId, version.parentVersionId);
  }

  function end(turnId: string, version: FileVersionRecord | null, hasChanges: boolean): void {
    const { before, first } = turns.get(turnId) ?? {};
    turns.delete(turnId);
    for (const other of turns.keys()) turns.set(other, {}); // one turn at a time changes files
    // A long turn's changes may all have been pushed before its end. And what it has taken back or deleted may never
    // have reached the platform.
    const last = version ?? first ?? (hasChanges ? before : null);
    if (last) tellOf(last, 'ai_turn', turnId, before?.id ?? first?.parentVersionId ?? last.parentVersionId);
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
    add(details) {
      const moment = lookNow(details);
      moments.push(moment);
      void noteOpenTurn(details.turnId);
      return moment;
    },
    settle,
    look,
    async glance() {
      const captured = isOpen() ? undefined : await capture({ withoutLarge: true });
      return isOpen() ? undefined : captured;
    },
    note(version) {
      for (const turn of turns.values()) turn.first ??= version;
    },
  };
}

/**
 * Null for a version whose files the platform refuses, or that cannot be made here: sync must not wait for it for ever.
 * A platform that lets nobody in takes no push either.
 */
async function unlessRefused<T>(source: string, making: Promise<T>): Promise<T | null> {
  try {
    return await making;
  } catch (error) {
    if (error instanceof QarnApiError && !isContentRefused(error)) throw error;
    console.warn(`[sync] ${source} snapshot failed`, error);
    return null;
  }
}

/** Without the platform, a day's moments wait. What all of them show is held once. */
async function shareContent(looking: TurnMoment['files'], before: TurnMoment['files']) {
  const [seen, held] = await Promise.all([looking, before]);
  const heldByPath = new Map(held?.files.map((file) => [file.relPath, file]));
  return (
    seen && {
      files: seen.files.map((file) => {
        const { hash, snapshot } = heldByPath.get(file.relPath) ?? {};
        return snapshot && hash === file.hash ? { ...file, snapshot } : file;
      }),
    }
  );
}

/** It may wait for hours, and no version holds what is as the last sync left it. */
function compact({ files }: CapturedFiles, { files: lastSync }: BaseManifest): CapturedFiles {
  return {
    files: files.map((file) => {
      const { snapshot, ...place } = file;
      return file.hash === lastSync[file.relPath]?.hash ? place : file;
    }),
  };
}
