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
  /** The pack's rule, by which the learning service finds out whether the student took it on early. */
  unlock: unknown;
  packId: unknown;
  /** Asks the student whether to stop another mission; without it, that one stands in the way. */
  replaceActive: unknown;
  /** What the student may want back once the agent has been at work. */
  filesToCopy?: unknown;
}

/** The mission begins at once; how much help it gives is worth a short wait. */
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
  const other = replaceActive === true && learning.active() ? learning.captureRun() : undefined;
  if (other) {
    if (!isMissionSpec(spec)) throw new Error('invalid_mission_spec');
    if (other.run.spec.id === spec.id) return summaryOf(other.run);
    if (!(await confirmReplacement(shell, other.run.spec))) return { status: 'cancelled' };
  }
  const copies = await copyEarlierWork(folder, filesToCopy);
  if (account.signal.aborted) throw new Error('not_signed_in');
  const hasLeft = other?.signal.aborted || hosts.currentWorkspaceRoot !== folder;
  if (hasLeft) throw new Error('conversation_switched');
  if (other) learning.end();
  const run = learning.start(spec, hosts.currentConversationId, typeof packId === 'string' ? packId : null);
  learnMissionFolder(folder, account.projectsBase, stores);

  const cloud = learningCloudFor(account, config);
  void openMissionRun(cloud, run); // nothing here depends on it, and the service may stay silent
  await adjustHelp(cloud, learning, run, unlock);
  // The run waits in its folder. The page would put the files of the one that is open now aside for it.
  if (hosts.currentWorkspaceRoot !== folder) throw new Error('conversation_switched');
  return { ...summaryOf(learning.active() ?? run), ...(copies.length > 0 && { copies }) };
}

/** Lets the learning service know of a run; without that, it is asked again at the end. Never fails. */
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

/** Fits the help to what the student has shown so far, unless they have chosen it themselves meanwhile. */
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
