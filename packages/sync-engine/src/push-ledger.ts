import type { FailureCode } from '@zolt/agent-protocol/failures';
import { isContentRefused, type QarnApiError } from './platform/platform-client';
import { type BaseManifest, type ManifestEntry, writeBaseManifest } from './project/workspace-store';
import { UndeliverableError } from './project-job';

/** What folder and platform agree on, file by file, while a push goes on. */
export interface PushLedger {
  /** By path, what the sync before has agreed on. */
  readonly lastSync: Readonly<Record<string, ManifestEntry | undefined>>;
  /** By path; nothing for a file that is gone from both sides. */
  readonly agreed: ReadonlyMap<string, ManifestEntry | undefined>;
  /** Of the files that the platform did not take, or not give, the last one's error. */
  readonly refusal: Error | undefined;
  note(path: string, entry: ManifestEntry | undefined): void;
  /** Notes what comes of a file. A refused one stays as it was, and keeps no other from its turn. */
  settle(path: string, settling: Promise<ManifestEntry | undefined>): Promise<void>;
  /** For a push that has broken off: what is done need not be asked about again. */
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

/** Nothing for a failure that others would meet too. */
function refusalOf(error: unknown): FailureCode | undefined {
  if (error instanceof UndeliverableError) return 'fileNotGiven';
  if (!isContentRefused(error)) return undefined;
  return (error as QarnApiError).status === CONTENT_TOO_LARGE ? 'fileTooLargeForCloud' : 'fileNotTaken';
}
