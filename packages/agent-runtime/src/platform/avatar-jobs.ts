import { setTimeout as sleep } from 'node:timers/promises';
import { isRecord } from '@zolt/agent-protocol/records';
import { isFilterPage } from '@zolt/sync-engine/platform/platform-client';
import { openJsonFile } from '../storage/json-store';
import type { AvatarVideoPoll } from '../tools/platform/platform-bridge';

/** Identifies a job on the platform. */
export interface AvatarJobCoords {
  requestId: string;
  /** Opaque text from the platform. Every poll must send the latest one. */
  state: string;
}

/** Where to save the finished video. Set when the agent hands the job over to the app. */
export interface VideoTarget {
  targetAbsPath: string;
  /** The same path relative to the project. */
  targetRel: string;
}

interface AvatarJobRecord extends AvatarJobCoords, Partial<VideoTarget> {
  /** The same request in the same folder has the same key. */
  key: string;
  createdAt: number;
  /** Whether the app polls the job in the background and saves the video. */
  backgrounded: boolean;
}

export interface AvatarJobManagerDeps {
  poll(coords: AvatarJobCoords): Promise<AvatarVideoPoll>;
  download(url: string): Promise<Uint8Array>;
  /** Returns the path of the saved file, which gets another name if the target's name is taken by now. */
  saveFile(target: VideoTarget, bytes: Uint8Array): Promise<string>;
  reveal(path: string): void;
  /** Called when the video is saved or has failed. The same request then starts a new job. */
  forgetSubmission(key: string): void;
  /** Called when a finished video could not be saved. The same request then returns this job. */
  keepForNextRequest(key: string, coords: AvatarJobCoords, target: VideoTarget): void;
  /** Tells the student that the video has failed. */
  reportFailure(targetRel: string): void;
  /** File that stores the background jobs, so that they continue after a restart. */
  statePath: string;
  now?(): number;
  pollIntervalMs?: number;
  maxAgeMs?: number;
}

export type KnownAvatarJob = AvatarJobCoords & { backgrounded: boolean };

export const DEFAULT_POLL_INTERVAL_MS = 5_000;
export const DEFAULT_MAX_AGE_MS = 60 * 60 * 1_000;
export const SAVE_ATTEMPTS = 5;
export const SAVE_RETRY_MS = 4_000;

/**
 * Tracks the videos that are being made for one projects folder. Avoids duplicate jobs, because each video is paid for.
 */
export class AvatarJobManager {
  readonly #deps: AvatarJobManagerDeps;
  readonly #records = new Map<string, AvatarJobRecord>();
  readonly #pollers = new Map<string, AbortController>();
  readonly #submissions = new Map<string, Promise<AvatarJobCoords>>();
  readonly #file;

  constructor(deps: AvatarJobManagerDeps) {
    this.#deps = deps;
    this.#file = openJsonFile(deps.statePath, (content) =>
      isRecord(content) && Array.isArray(content.jobs) ? content.jobs : undefined,
    );
  }

  lookup(key: string): KnownAvatarJob | undefined {
    const record = this.#records.get(key);
    if (!record) return undefined;
    const { requestId, state, backgrounded } = record;
    if (!backgrounded && this.#isExpired(record)) {
      this.clear(key);
      return undefined;
    }
    return { requestId, state, backgrounded };
  }

  adoptState(key: string, state: string): void {
    const record = this.#records.get(key);
    if (!record || record.state === state) return;
    record.state = state;
    if (record.backgrounded) this.#persist();
  }

  note(key: string, { requestId, state }: AvatarJobCoords): void {
    if (this.#records.has(key)) return;
    this.#records.set(key, { key, requestId, state, createdAt: this.#now(), backgrounded: false });
  }

  /** Submits a job unless there is one with this key. Concurrent callers with the same key share one submission. */
  async submitOnce(key: string, submit: () => Promise<AvatarJobCoords>): Promise<KnownAvatarJob> {
    const known = this.lookup(key);
    if (known) return known;
    let submission = this.#submissions.get(key);
    if (!submission) {
      submission = submit().finally(() => this.#submissions.delete(key));
      this.#submissions.set(key, submission);
    }
    const coords = await submission;
    this.note(key, coords);
    return { ...coords, backgrounded: false };
  }

  /** Moves a known job to the background, where the app polls it and saves the video. */
  handoff(key: string, target: VideoTarget, state: string): void {
    const record = this.#records.get(key);
    if (!record) return;
    Object.assign(record, { ...target, ...(state && { state }), backgrounded: true });
    this.#persist();
    this.#startPoller(record);
  }

  clear(key: string): void {
    const record = this.#records.get(key);
    this.#records.delete(key);
    this.#stopPoller(key);
    if (record?.backgrounded) this.#persist();
  }

  loadAndResume(): void {
    const jobs = this.#file.read() ?? [];
    for (const job of jobs.flatMap((stored) => readJob(stored) ?? [])) {
      this.#records.set(job.key, job);
      this.#startPoller(job);
    }
  }

  /** Stops polling. The stored jobs stay, so that `loadAndResume` can continue them later. */
  stopAll(): void {
    for (const key of [...this.#pollers.keys()]) this.#stopPoller(key);
  }

  #startPoller(record: AvatarJobRecord): void {
    if (this.#pollers.has(record.key)) return;
    const poller = new AbortController();
    this.#pollers.set(record.key, poller);
    void this.#pollUntilDone(record, poller.signal);
  }

  #stopPoller(key: string): void {
    this.#pollers.get(key)?.abort();
    this.#pollers.delete(key);
  }

  async #pollUntilDone(record: AvatarJobRecord, signal: AbortSignal): Promise<void> {
    const { requestId, key } = record;
    while (!signal.aborted) {
      const { state } = record;
      // A failed poll does not mean that the video has failed.
      const answer = await this.#deps.poll({ requestId, state }).catch(() => undefined);
      if (signal.aborted) return;
      if (answer?.state) this.adoptState(key, answer.state);
      if (answer?.status === 'completed' && answer.videoUrl)
        return this.#save(record, answer.videoUrl, signal);
      // Age alone does not end a job, because the computer may have slept for hours and the video is paid for. The
      // job's state must have stopped changing, too.
      const isStuck = answer !== undefined && (answer.state ?? state) === state;
      const isGivenUp = isStuck && this.#isExpired(record);
      if (answer?.status === 'failed' || isGivenUp) {
        this.clear(key);
        this.#deps.forgetSubmission(key);
        return this.#deps.reportFailure(record.targetRel ?? '');
      }
      await abortableSleep(this.#deps.pollIntervalMs ?? DEFAULT_POLL_INTERVAL_MS, signal);
    }
  }

  async #save(record: AvatarJobRecord, videoUrl: string, signal: AbortSignal): Promise<void> {
    const { key, targetAbsPath = '', targetRel = '' } = record;
    const target = { targetAbsPath, targetRel };
    let isSaved = false;
    for (let attempt = 1; attempt <= SAVE_ATTEMPTS && !isSaved && !signal.aborted; attempt += 1) {
      try {
        const video = await this.#deps.download(videoUrl);
        this.#deps.reveal(await this.#deps.saveFile(target, video));
        isSaved = true;
      } catch {
        if (attempt < SAVE_ATTEMPTS) await abortableSleep(SAVE_RETRY_MS, signal);
      }
    }
    if (signal.aborted) return; // the next session tries again
    if (isSaved) this.#deps.forgetSubmission(key);
    else this.#deps.keepForNextRequest(key, record, target);
    this.clear(key);
  }

  #persist(): void {
    const jobs = [...this.#records.values()].filter(({ backgrounded }) => backgrounded);
    try {
      this.#file.write(JSON.stringify({ version: 1, jobs }, null, 2));
    } catch {
      // The job goes on; only a restart would lose it.
    }
  }

  #isExpired({ createdAt }: AvatarJobRecord): boolean {
    return this.#now() - createdAt > (this.#deps.maxAgeMs ?? DEFAULT_MAX_AGE_MS);
  }

  #now(): number {
    return this.#deps.now?.() ?? Date.now();
  }
}

function readJob(job: unknown): AvatarJobRecord | undefined {
  if (!isRecord(job)) return undefined;
  const { key, requestId, state, targetAbsPath, targetRel, createdAt } = job;
  const isWhole = [key, requestId, state, targetAbsPath].every(
    (text) => typeof text === 'string' && text !== '',
  );
  if (!isWhole) return undefined;
  return {
    ...(job as unknown as AvatarJobRecord),
    targetRel: typeof targetRel === 'string' ? targetRel : '',
    createdAt: typeof createdAt === 'number' ? createdAt : 0,
    backgrounded: true,
  };
}

/** Waits until the time is over or the signal aborts. Never throws, so the caller has to check the signal. */
export async function abortableSleep(ms: number, signal: AbortSignal): Promise<void> {
  await sleep(ms, undefined, { signal }).catch(() => undefined);
}

/** Downloads a finished video. Its URL needs no sign-in. */
export async function downloadVideo(url: string, signal?: AbortSignal): Promise<Uint8Array> {
  const response = await fetch(url, signal && { signal });
  if (!response.ok || isFilterPage(response)) throw new Error(`no video came: HTTP ${response.status}`);
  return new Uint8Array(await response.arrayBuffer());
}
