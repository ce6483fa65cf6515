import { isRecord } from '@zolt/agent-protocol/records';
import { openJsonFile } from '../../storage/json-store';
import type { AvatarJobCoords } from './avatar-jobs';

/** Which request for a video made which job, so that the same request joins it also after a restart. */
export interface AvatarSubmissions {
  /** Undefined when the request is not known, or was made too long ago. */
  find(key: string): AvatarJobCoords | undefined;
  has(key: string): boolean;
  remember(key: string, coords: AvatarJobCoords): void;
  forget(key: string): void;
  /** Reads what an earlier run remembered; once. */
  load(): void;
}

interface AvatarSubmission extends AvatarJobCoords {
  key: string;
  /** When the request was made first. */
  createdAt: number;
}

export const avatarSubmissionMaxAgeMs = 60 * 60 * 1_000;

export function createAvatarSubmissions(statePath: string): AvatarSubmissions {
  const records = new Map<string, AvatarSubmission>();
  const file = openJsonFile(statePath, (content) =>
    isRecord(content) && Array.isArray(content.submissions) ? content.submissions : undefined,
  );
  let isLoaded = false;

  const isExpired = ({ createdAt }: AvatarSubmission) => Date.now() - createdAt > avatarSubmissionMaxAgeMs;

  function save(): void {
    const state = { version: 1, submissions: [...records.values()] };
    try {
      file.write(JSON.stringify(state, null, 2));
    } catch (error) {
      console.warn('[sync] avatar submission recovery state save failed', error);
    }
  }

  function forget(key: string): void {
    if (records.delete(key)) save();
  }

  return {
    find(key) {
      const record = records.get(key);
      if (!record) return undefined;
      if (isExpired(record)) {
        forget(key);
        return undefined;
      }
      return { requestId: record.requestId, state: record.state };
    },
    has: (key) => records.has(key),
    remember(key, { requestId, state }) {
      const createdAt = records.get(key)?.createdAt ?? Date.now();
      records.set(key, { key, requestId, state, createdAt });
      save();
    },
    forget,
    load() {
      if (isLoaded) return;
      isLoaded = true;
      const found = (file.read() ?? []).filter(isSubmission);
      const live = found.filter((record) => !isExpired(record));
      for (const record of live) records.set(record.key, record);
      if (live.length < found.length) save();
    },
  };
}

function isSubmission(value: unknown): value is AvatarSubmission {
  return (
    isRecord(value) &&
    [value.key, value.requestId, value.state].every((text) => typeof text === 'string') &&
    Number.isFinite(value.createdAt)
  );
}
