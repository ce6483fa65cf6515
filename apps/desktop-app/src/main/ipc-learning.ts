import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { isLearningScaffoldLevel } from '@zolt/agent-protocol/course/capabilities';
import type { ChannelHandlers } from '@zolt/agent-runtime/protocol';
import type { SyncHost } from '@zolt/agent-runtime/sync/sync-host';
import { freeRootPath } from './accounts/project-folders';
import type { HostReplacement } from './hosts/host-replacement';
import { createWorkChecks } from './learning/checks/check-work';
import { collectWorldCovers } from './learning/covers';
import { readDeliveredCurriculum } from './learning/delivered-curriculum';
import { fetchHint } from './learning/hint';
import { archiveMissionFiles } from './learning/mission-archive';
import { saveAnswer } from './learning/save-answer';
import { fetchLearningState } from './learning/service/learning-record';
import { type StartMissionServices, startMission } from './learning/start-mission';
import { findPackFolder, listPacksWithFolder } from './learning/starters/pack-folders';
import { provisionStarter } from './learning/starters/provision-starter';
import type { PreviewView } from './preview/preview-view';

export interface LearningServices extends StartMissionServices {
  sync: SyncHost;
  replacement: HostReplacement;
  preview: PreviewView;
}

/** Handles the page's requests about missions and the student's progress. */
export function learningHandlers(services: LearningServices) {
  const { shell, state, hosts, sync, replacement, preview, config, learning, stores } = services;
  const { userDataDir } = shell.app;
  const checks = createWorkChecks({
    learning,
    packs: stores.packs,
    config,
    assets: shell.app,
    hosts,
    preview,
  });

  return {
    LEARNING_START_MISSION: (spec, unlock, packId, replaceActive, filesToCopy) =>
      startMission(services, { spec, unlock, packId, replaceActive, filesToCopy }),
    LEARNING_GET_ACTIVE() {
      const run = learning.active();
      if (!run) return null;
      const { spec, missionRunId, conversationId, scaffoldLevel, autonomyLevel, results } = run;
      const isFolderGone = !existsSync(hosts.currentWorkspaceRoot);
      return {
        spec,
        missionRunId,
        conversationId,
        scaffoldLevel,
        autonomyLevel,
        ...(results && { results }),
        ...(isFolderGone && { isFolderGone }),
      };
    },
    LEARNING_RENEW_MISSION(spec, missionRunId) {
      learning.captureRun(missionRunId);
      learning.renewMission(spec);
    },
    LEARNING_SET_SCAFFOLD(level) {
      const run = learning.active();
      if (!run) throw new Error('no_active_mission');
      if (!isLearningScaffoldLevel(level)) throw new Error('invalid_scaffold_level');
      learning.setScaffoldLevel(level, 'user');
      return { scaffoldLevel: learning.active()?.scaffoldLevel ?? run.scaffoldLevel };
    },
    LEARNING_HINT: (given, attempt) => fetchHint(learning.captureRun(), config, given, attempt),
    LEARNING_SAVE_ANSWER: (file, text, missionRunId) => saveAnswer(services, { file, text, missionRunId }),
    LEARNING_RUN_VALIDATORS: checks.runChecks,
    LEARNING_COMPLETE_MISSION: checks.completeMission,
    LEARNING_UNSHOWN_COMPLETION: checks.unshownCompletion,
    LEARNING_COMPLETION_SHOWN: checks.forgetCompletion,
    LEARNING_ABANDON_MISSION(missionRunId) {
      const isNamed = typeof missionRunId === 'string';
      return { ended: isNamed ? learning.endRun(missionRunId) : learning.end() !== null };
    },
    LEARNING_GET_STATE: (isPatient) => fetchLearningState(state, config, userDataDir, isPatient === true),
    LEARNING_CONTENT_BUNDLE: () => readDeliveredCurriculum(shell.app),

    LEARNING_PROVISION_TEMPLATE: (templateId) =>
      provisionStarter(learning, stores, replacement, shell.app, templateId),
    async LEARNING_ARCHIVE(folder, files, missionRunId) {
      if (missionRunId === undefined) {
        return archiveMissionFiles({ ...learning.captureWorkspace(), folder, files });
      }
      const { run, workspaceRoot, signal } = learning.captureRun(missionRunId);
      if (run.isEarlierWorkAside) return { status: 'already' };
      try {
        return await archiveMissionFiles({ workspaceRoot, folder, files });
      } finally {
        // Also noted after a failure: a later attempt would archive this run's own files.
        if (!signal.aborted) learning.noteEarlierWorkAside();
      }
    },
    LEARNING_FIND_PACK_FOLDER(packId) {
      const account = state.captureReadySession();
      if (typeof packId !== 'string' || packId === '') throw new Error('invalid_pack_id');
      return findPackFolder({ account, workspaceRoot: hosts.currentWorkspaceRoot }, packId, stores, sync);
    },
    LEARNING_CLAIM_PACK_FOLDER(packId, folder) {
      const projectsBase = state.readyAccount?.projectsBase;
      if (typeof packId !== 'string' || typeof folder !== 'string') return;
      if (dirname(folder) === projectsBase && folder !== freeRootPath(projectsBase)) {
        stores.scopes.markMissionFolder(folder, packId);
      }
    },
    LEARNING_PACKS_WITH_FOLDER: () =>
      state.readyAccount ? listPacksWithFolder(state.readyAccount, stores.scopes) : [],
    LEARNING_WORLD_COVERS() {
      const account = state.readyAccount;
      return account
        ? collectWorldCovers({ account, workspaceRoot: hosts.currentWorkspaceRoot }, stores)
        : {};
    },
  } satisfies Partial<ChannelHandlers>;
}
