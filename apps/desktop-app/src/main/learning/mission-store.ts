import { join } from 'node:path';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { isRecord } from '@zolt/agent-protocol/records';
import { openJsonFile } from '@zolt/agent-runtime/storage/json-store';
import type { ActiveMission } from './mission-runtime';
import { openPackStarters } from './starters/pack-starters';

/** Stores the active mission of each folder, so that the student can continue it there. */
export interface MissionStore {
  readMission(folder: string): ActiveMission | null;
  /** Removes the folder's entry if `run` is null. */
  writeMission(folder: string, run: ActiveMission | null): void;
  /** Finds a run and its folder. Also finds the run that ended last, because the student's answer may be saved late. */
  findRun(missionRunId: string): { folder: string; run: ActiveMission } | undefined;
  /** Removes a run from whichever folder it is in. Returns whether the run was found. */
  forgetRun(missionRunId: string): boolean;
  /** Unbinds a conversation from its run, so that the next conversation can continue the run. */
  releaseConversation(conversationId: string): void;
  /** Moves runs from old to new folder paths. Keeps a run that is already stored at the new path. */
  followFolders(pathRewrites: ReadonlyMap<string, string>): void;
  /** Returns the run to continue in a folder. Null if the folder belongs to another pack by now. */
  missionForFolder(folder: string): ActiveMission | null;
}

export function initMissionStore(userDataDir: string, packs = openPackStarters(userDataDir)): MissionStore {
  const file = openJsonFile(join(userDataDir, 'zolt-missions.json'), acceptStore);
  let cached: Map<string, ActiveMission> | undefined;
  const load = () => {
    cached ??= file.read() ?? new Map();
    return cached;
  };
  let ended: { folder: string; run: ActiveMission } | undefined;
  const readMission = (folder: string) => load().get(folder) ?? null;

  const store: MissionStore = {
    readMission,
    writeMission(folder, run) {
      if (folder === '') return;
      const before = readMission(folder);
      if (run) load().set(folder, run);
      else if (before) {
        load().delete(folder);
        ended = { folder, run: before };
      } else return;
      try {
        file.write(JSON.stringify({ version: 1, byFolder: Object.fromEntries(load()) }));
      } catch (error) {
        console.warn(`[ZOLT] mission store persist failed: ${errorMessageOf(error)}`);
      }
    },
    findRun(missionRunId) {
      for (const [folder, run] of load()) {
        if (run.missionRunId === missionRunId) return { folder, run };
      }
      return ended?.run.missionRunId === missionRunId ? ended : undefined;
    },
    forgetRun(missionRunId) {
      const found = [...load()].find(([, run]) => run.missionRunId === missionRunId);
      if (found) store.writeMission(found[0], null);
      return found !== undefined;
    },
    releaseConversation(conversationId) {
      for (const [folder, run] of load()) {
        if (run.conversationId === conversationId) {
          store.writeMission(folder, { ...run, conversationId: null });
        }
      }
    },
    followFolders(pathRewrites) {
      for (const [from, to] of pathRewrites) {
        const run = readMission(from);
        if (run && !readMission(to)) store.writeMission(to, run);
        store.writeMission(from, null);
      }
    },
    missionForFolder(folder) {
      const run = readMission(folder);
      const packId = run?.packId ? packs.packOf(folder, run.packId) : null;
      if (packId === null || packId === run?.packId) return run;
      if (run && packId === packs.packTeaching(run.spec.id)?.id) return run;
      console.warn(
        `[ZOLT] parked mission ignored — ${folder} holds ${packId}, mission belongs to ${run?.packId}`,
      );
      return null;
    },
  };
  return store;
}

function acceptStore(content: unknown): Map<string, ActiveMission> | undefined {
  if (!isRecord(content) || !isRecord(content.byFolder)) return undefined;
  return new Map(
    Object.entries(content.byFolder).filter((entry): entry is [string, ActiveMission] => isRun(entry[1])),
  );
}

/** Checks only what the app relies on, because the mission may come from an older version of the course. */
function isRun(value: unknown): boolean {
  if (!isRecord(value) || typeof value.missionRunId !== 'string' || !isRecord(value.spec)) return false;
  const { id, targets, validators, scaffold } = value.spec;
  const lists = [targets, validators, value.results ?? []];
  return typeof id === 'string' && isRecord(scaffold) && lists.every(isRecordList);
}

const isRecordList = (value: unknown) => Array.isArray(value) && value.every(isRecord);
