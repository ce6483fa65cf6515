import type { FailureCode } from '@zolt/agent-protocol/failures';
import { isContentRefused, type QarnApiError } from './platform/platform-client';
import { type BaseManifest, type ManifestEntry, writeBaseManifest } from './project/workspace-store';
import { UndeliverableError } from './project-job';

/** Records during a push on which files the folder and the platform agree. */
export interface PushLedger {
  /** The files of the previous sync, by path. */
  readonly lastSync: Readonly<Record<string, ManifestEntry | undefined>>;
  /**
   * The files settled so far, by path. Undefined if both sides have not agreed on the file yet, or if it is gone from
   * both.
   */
  readonly agreed: ReadonlyMap<string, ManifestEntry | undefined>;
  /** The error of the last file that the platform did not accept or did not deliver. */
  readonly refusal: Error | undefined;
  note(path: string, entry: ManifestEntry | undefined): void;
  /** Records the result for one file. A refused file keeps its old entry, and the push goes on. */
  settle(path: string, settling: Promise<ManifestEntry | undefined>): Promise<void>;
  /** Saves the results of an interrupted push, so that the next one does not ask about these files again. */
  saveUnfinished(): Promise<void>;
  save(): Promise<void>;
}

const CONTENT_TOO_LARGE = 413;

export function createPushLedger(project: string, manifest: BaseManifest): PushLedger {
  const agreed = new Map<string, ManifestEntry | undefined>();
  let isAsBefore = true;
  let refusal: Error | undefined;

  const { files: lastSync } = manifest;
  const write = (files: object) =>
    writeBaseManifest(project, { ...manifest, files: files as BaseManifest['files'] });
  const note = (path: string, entry: ManifestEntry | undefined) => {
    agreed.set(path, entry);
    if (entry !== lastSync[path]) isAsBefore = false;
  };

  return {
    lastSync,
    agreed,
    get refusal() {
      return refusal;
    },
    note,
    async settle(path, settling) {
      try {
        note(path, await settling);
      } catch (error) {
        const code = refusalOf(error);
        if (!code) throw error;
        refusal = Object.assign(error as Error, { failure: { code, file: path } });
        note(path, agreed.get(path) ?? lastSync[path]);
      }
    },
    saveUnfinished: () => write({ ...lastSync, ...Object.fromEntries(agreed) }),
    async save() {
      if (isAsBefore && agreed.size === Object.keys(lastSync).length) return;
      await write(Object.fromEntries(agreed));
    },
  };
}

/** Undefined if the failure is not about this file alone. */
function refusalOf(error: unknown): FailureCode | undefined {
  if (error instanceof UndeliverableError) return 'fileNotGiven';
  if (!isContentRefused(error)) return undefined;
  return (error as QarnApiError).status === CONTENT_TOO_LARGE ? 'fileTooLargeForCloud' : 'fileNotTaken';
}
