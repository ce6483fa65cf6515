import { isRecord } from '@zolt/agent-protocol/records';
import { openJsonFile } from '../storage/json-store';
import type { AvatarJobCoords } from './avatar-jobs';

/** Remembers the job of each video request, so that the same request finds its job again, even after a restart. */
export interface AvatarSubmissions {
  find(key: string): RememberedJob | undefined;
  has(key: string): boolean;
  remember(key: string, coords: AvatarJobCoords): void;
  forget(key: string): void;
  /** Reads the records of earlier runs. Does nothing when called again. */
  load(): void;
}

export interface RememberedJob extends AvatarJobCoords {
  /** Whether the platform may have forgotten the job. */
  isOld: boolean;
}

interface AvatarSubmission extends AvatarJobCoords {
  key: string;
  /** When the video was first requested. */
  createdAt: number;
}

export const avatarSubmissionMaxAgeMs = 60 * 60 * 1_000;

export function createAvatarSubmissions(statePath: string): AvatarSubmissions {
  const records = new Map<string, AvatarSubmission>();
  const file = openJsonFile(statePath, (content) =>
    isRecord(content) && Array.isArray(content.submissions) ? content.submissions : undefined,
  );
  let isLoaded = false;

  function save(): void {
    const state = { version: 1, submissions: [...records.values()] };
    try {
      file.write(JSON.stringify(state, null, 2));
    } catch (error) {
      console.warn('[sync] avatar submission recovery state save failed', error);
    }
  }

  return {
    find(key) {
      const record = records.get(key);
      if (!record) return undefined;
      const { requestId, state, createdAt } = record;
      return { requestId, state, isOld: Date.now() - createdAt > avatarSubmissionMaxAgeMs };
    },
    has: (key) => records.has(key),
    remember(key, { requestId, state }) {
      const createdAt = records.get(key)?.createdAt ?? Date.now();
      records.set(key, { key, requestId, state, createdAt });
      save();
    },
    forget(key) {
      if (records.delete(key)) save();
    },
    load() {
      if (isLoaded) return;
      isLoaded = true;
      for (const record of (file.read() ?? []).filter(isSubmission)) records.set(record.key, record);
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
