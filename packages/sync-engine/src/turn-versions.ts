import { isContentRefused, QarnApiError } from './platform/platform-client';
import type { FileVersionRecord } from './platform/platform-records';
import type { CapturedFiles, FolderReader } from './project/folder-capture';
import { type BaseManifest, readBaseManifest, readOpenTurn, writeOpenTurn } from './project/workspace-store';
import type { VersionDetails, VersionSource } from './versions';

/** A version from before or after a turn of the agent. */
export interface TurnVersion extends Pick<FileVersionRecord, 'createdAt' | 'parentVersionId'> {
  versionId: string;
  sourceTurnId: string;
  source: VersionSource;
}

/** The beginning or the end of a turn. */
export interface TurnMoment {
  readonly details: VersionDetails;
  /** The project's files at that moment, undefined if the folder could not be read. */
  files: Promise<CapturedFiles | undefined>;
  /** Undefined until the version is made, null if nothing has changed or no version could be made. */
  version?: FileVersionRecord | null;
}

/**
 * Makes a version before and after each turn of the agent. A push waits for these versions, because it would replace
 * the only copy of the project's earlier files.
 */
export interface TurnVersions {
  readonly isWaiting: boolean;
  /** Captures the folder at once, whatever else is running. `settle` makes the version later. */
  add(details: VersionDetails): TurnMoment;
  /** Makes all missing versions, or those up to `last`. Throws if the platform does not respond. */
  settle(last?: TurnMoment): Promise<void>;
  /** Captures the files for a push, after making the versions that can undo the agent's changes. */
  captureForPush(): Promise<CapturedFiles>;
  /**
   * Like `captureForPush`, but without large files, which take long to read. Undefined while a turn is open, because
   * versions take long, too.
   */
  captureQuickly(): Promise<CapturedFiles | undefined>;
  /** Call this for every version that is made during a turn. */
  note(version: FileVersionRecord): void;
}

export interface TurnVersionsOptions {
  folder: string;
  capture: FolderReader['capture'];
  record(details: VersionDetails, files: CapturedFiles): Promise<FileVersionRecord | null>;
  report(version: TurnVersion): void;
}

interface OpenTurn {
  /** The version from before the turn, null if the platform already had these files. */
  before?: FileVersionRecord | null;
  /** The first version since the turn began, or since another turn ended. */
  first?: FileVersionRecord;
}

export function createTurnVersions({ folder, capture, record, report }: TurnVersionsOptions): TurnVersions {
  const moments: TurnMoment[] = [];
  const turns = new Map<string, OpenTurn>();
  /** Hashes of the project's files in the last version, or from before the turn, by path. */
  let kept: ReadonlyMap<string, string> = new Map();
  /** Finishes a turn of the app's last run: the app may have quit during the turn, or before the platform responded. */
  const lastRun = readOpenTurn(folder).then((turnId) => {
    if (turnId !== undefined) moments.unshift(captureMoment({ source: 'ai_turn', turnId }));
  });
  let noted = lastRun;
  const isOpen = () => moments.length > 0 || turns.size > 0;

  function captureMoment(details: VersionDetails): TurnMoment {
    const capturing = capture({ withTexts: true }).catch((error) => {
      console.warn(`[sync] could not read the folder for the ${details.source} version`, error);
      return undefined; // the folder may be moved away for a moment, and sync goes on once it is back
    });
    const last = moments.at(-1);
    return { details, files: last ? shareContent(capturing, last.files) : capturing };
  }

  /**
   * Records the open turn, in case the app ends before the turn has its versions. The writes run one after another,
   * because they all use the same file.
   */
  function noteOpenTurn(turnId: string | undefined): Promise<void> {
    noted = noted.then(() => writeOpenTurn(folder, turnId)).catch(() => undefined);
    return noted;
  }

  async function settle(last?: TurnMoment): Promise<void> {
    await lastRun;
    for (let moment = moments[0]; moment && last?.version === undefined; moment = moments[0]) {
      const { source, turnId, isReadOnly } = moment.details;
      const files = await moment.files;
      const hasChanges = files !== undefined && !isKept(files);
      try {
        moment.version = files ? await keep(moment.details, files) : null;
      } catch (error) {
        moment.files = Promise.resolve(files && compact(files, await readBaseManifest(folder)));
        throw error;
      }
      moments.shift();
      const isOfOthers = isReadOnly && turns.size > 1; // the changes belong to another open turn
      if (isOfOthers) turns.delete(turnId);
      else if (source === 'ai_turn') end(turnId, moment.version, hasChanges);
      else begin(turnId, moment.version);
      if (!isOpen()) await noteOpenTurn(undefined);
    }
  }

  async function keep(details: VersionDetails, captured: CapturedFiles): Promise<FileVersionRecord | null> {
    const version = await unlessRefused(details.source, record(details, captured));
    // If a turn's changes got no version, `kept` stays as it is. So these changes still count at the end of the turn.
    if (version || details.source !== 'ai_turn') {
      kept = new Map(captured.files.map(({ relPath, hash }) => [relPath, hash]));
    }
    return version;
  }

  function isKept({ files }: CapturedFiles): boolean {
    return files.length === kept.size && files.every(({ relPath, hash }) => kept.get(relPath) === hash);
  }

  async function captureForPush(): Promise<CapturedFiles> {
    await settle();
    const [turnId] = turns.keys();
    const captured = await capture({ withTexts: turnId !== undefined });
    if (moments.length > 0) return captureForPush(); // the capture may contain changes of a turn that began meanwhile
    if (turnId !== undefined && !isKept(captured)) await keep({ source: 'ai_turn', turnId }, captured);
    return captured;
  }

  function begin(turnId: string, version: FileVersionRecord | null): void {
    turns.set(turnId, { before: version });
    if (version) reportVersion(version, 'pre_ai_turn_guard', turnId, version.parentVersionId);
  }

  function end(turnId: string, version: FileVersionRecord | null, hasChanges: boolean): void {
    const { before, first } = turns.get(turnId) ?? {};
    turns.delete(turnId);
    // The end of a turn may need no version of its own: all its changes may have been pushed before, or the files that
    // it deleted may never have reached the platform.
    const last = version ?? first ?? (hasChanges ? before : null);
    if (!last) return;
    // Only one turn at a time changes files, so the changes of other open turns begin after those of this one.
    for (const other of turns.keys()) turns.set(other, {});
    reportVersion(last, 'ai_turn', turnId, before?.id ?? first?.parentVersionId ?? last.parentVersionId);
  }

  function reportVersion(
    { id, createdAt }: FileVersionRecord,
    source: VersionSource,
    sourceTurnId: string,
    parentVersionId: string | null,
  ): void {
    report({ versionId: id, parentVersionId, sourceTurnId, source, createdAt });
  }

  return {
    get isWaiting() {
      return moments.length > 0;
    },
    add(details) {
      const moment = captureMoment(details);
      moments.push(moment);
      void noteOpenTurn(details.turnId);
      return moment;
    },
    settle,
    captureForPush,
    async captureQuickly() {
      const captured = isOpen() ? undefined : await capture({ withoutLarge: true });
      return isOpen() ? undefined : captured;
    },
    note(version) {
      for (const turn of turns.values()) turn.first ??= version;
    },
  };
}

/**
 * Returns null if the platform refuses the version's files, or if the version cannot be made here. Otherwise sync would
 * wait for the version forever. Throws other errors of the platform, which would stop a push too.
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

/**
 * Saves memory by sharing equal content between two captures. While the platform is unreachable, the captures of a
 * whole day may wait in memory.
 */
async function shareContent(capturing: TurnMoment['files'], before: TurnMoment['files']) {
  const [seen, held] = await Promise.all([capturing, before]);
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

/**
 * Drops the content of files that have not changed since the last sync. No version needs it, and the capture may wait
 * for hours.
 */
function compact({ files }: CapturedFiles, { files: lastSync }: BaseManifest): CapturedFiles {
  return {
    files: files.map((file) => {
      const { snapshot, ...withoutSnapshot } = file;
      return file.hash === lastSync[file.relPath]?.hash ? withoutSnapshot : file;
    }),
  };
}
