import { isUnlockRule } from '@zolt/agent-protocol/course/capabilities';
import { isMissionSpec, type MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { getMainLocale, mt } from '@zolt/agent-runtime/i18n/main-texts';
import type { StartMissionResult } from '@zolt/agent-runtime/protocol/learning';
import type { DesktopShell } from '@zolt/desktop-shell/shell';
import type { SessionState } from '../accounts/session-state';
import type { Stores } from '../accounts/stores';
import type { AppConfig } from '../config';
import type { HostManager } from '../hosts/host-manager';
import type { Learning } from './learning';
import { copyEarlierWork } from './mission-archive';
import type { ActiveMission } from './mission-runtime';
import { type LearningCloud, learningCloudFor } from './service/learning-cloud';
import { assertStarterFolder, learnMissionFolder } from './starters/mission-folders';

export interface StartMissionServices {
  shell: DesktopShell;
  state: SessionState;
  hosts: HostManager;
  config: AppConfig;
  learning: Learning;
  stores: Stores;
}

export interface StartMissionRequest {
  spec: unknown;
  /** The pack's unlock rule, which tells the learning service whether the student starts the pack early. */
  unlock: unknown;
  packId: unknown;
  /** Whether to ask the student to replace an active mission. Otherwise, an active mission prevents the start. */
  replaceActive: unknown;
  /** Files to copy first, because the agent may overwrite them. */
  filesToCopy?: unknown;
}

/** How long the start of a mission waits for the service to choose the level of help. */
const ORCHESTRATE_LIMIT_MS = 2_500;

export async function startMission(
  { shell, state, hosts, config, learning, stores }: StartMissionServices,
  { spec, unlock, packId, replaceActive, filesToCopy = [] }: StartMissionRequest,
): Promise<StartMissionResult> {
  const account = state.captureReadySession();
  if (typeof packId === 'string') {
    assertStarterFolder(hosts.currentWorkspaceRoot, stores.packs.starterOf(packId), stores);
  }
  const folder = hosts.currentWorkspaceRoot;
  const replaced = replaceActive === true && learning.active() ? learning.captureRun() : undefined;
  if (replaced) {
    if (!isMissionSpec(spec)) throw new Error('invalid_mission_spec');
    if (replaced.run.spec.id === spec.id) return summaryOf(replaced.run);
    if (!(await confirmReplacement(shell, replaced.run.spec))) return { status: 'cancelled' };
  }
  const copies = await copyEarlierWork(folder, filesToCopy);
  if (account.signal.aborted) throw new Error('not_signed_in');
  const hasLeft = replaced?.signal.aborted || hosts.currentWorkspaceRoot !== folder;
  if (hasLeft) throw new Error('conversation_switched');
  if (replaced) learning.end();
  const run = learning.start(spec, hosts.currentConversationId, typeof packId === 'string' ? packId : null);
  learnMissionFolder(folder, account.projectsBase, stores);

  const cloud = learningCloudFor(account, config);
  void openMissionRun(cloud, run); // not awaited: nothing here depends on it, and the service may never respond
  await adjustHelp(cloud, learning, run, unlock);
  // If the student has opened another folder, the new mission waits in the old one. Without this error, the page would
  // archive files of the folder that is open now.
  if (hosts.currentWorkspaceRoot !== folder) throw new Error('conversation_switched');
  return { ...summaryOf(learning.active() ?? run), ...(copies.length > 0 && { copies }) };
}

/** Registers a run with the learning service. Never rejects: the completion of the mission tries again. */
export async function openMissionRun(
  cloud: LearningCloud,
  { missionRunId, spec }: ActiveMission,
): Promise<void> {
  try {
    await cloud.openMissionRun({
      missionRunId,
      missionId: spec.id,
      specVersion: spec.specVersion,
      targetCapabilityIds: spec.targets.map(({ capabilityId }) => capabilityId),
    });
  } catch (error) {
    console.warn(`[ZOLT] mission run open failed: ${errorMessageOf(error)}`);
  }
}

/** Adjusts the level of help to what the student has learned, unless the student has chosen a level meanwhile. */
async function adjustHelp(
  cloud: LearningCloud,
  learning: Learning,
  { missionRunId, spec }: ActiveMission,
  unlock: unknown,
): Promise<void> {
  try {
    const { scaffoldLevel, reason } = await cloud.orchestrate(
      {
        targets: spec.targets,
        maxScaffold: spec.scaffold.maxLevel,
        ...(isUnlockRule(unlock) && { unlock }),
      },
      ORCHESTRATE_LIMIT_MS,
    );
    const active = learning.active();
    if (active?.missionRunId !== missionRunId || active.scaffoldReason === 'user') return;
    if (reason === 'orchestrator') learning.setScaffoldLevel(scaffoldLevel, reason);
    if (reason === 'challenge') learning.raiseScaffoldForChallenge(scaffoldLevel);
  } catch (error) {
    console.warn(`[ZOLT] orchestrate skipped: ${errorMessageOf(error)}`);
  }
}

async function confirmReplacement({ dialogs }: DesktopShell, { id, title }: MissionSpec): Promise<boolean> {
  const { button } = await dialogs.showMessage({
    kind: 'question',
    message: mt('dialog.replaceMission.message', { title: title?.[getMainLocale()] ?? id }),
    detail: mt('dialog.replaceMission.detail'),
    buttons: [mt('dialog.replaceMission.confirm'), mt('dialog.cancel')],
    defaultButton: 0,
    cancelButton: 1,
  });
  return button === 0;
}

function summaryOf({ missionRunId, scaffoldLevel }: ActiveMission) {
  return { missionRunId, scaffoldLevel };
}
