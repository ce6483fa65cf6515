import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { isRecord } from '@zolt/agent-protocol/records';
import type { ActiveMissionView } from '@zolt/agent-runtime/protocol/learning';
import { createRenewableSignal } from '../../renewable-signal';
import type { Answers } from './answers';
import type { Drawing } from './drawing';
import { archiveEarlierWork } from './earlier-work';
import type { CapabilityViewOptions } from './options';
import { currentVersionOf, findPack, packOf } from './pack-lookup';
import type { Toast } from './toast';
import type { NowMission, ViewState } from './view-state';

/** Loads the view's state from the main process. If requests overlap, only the newest one counts. */
export interface StateLoader {
  /** Loads the student's progress. */
  refreshState(): Promise<void>;
  /** Loads the pictures of the student's own work. */
  refreshCovers(): Promise<void>;
  /** Asks the main process which mission is running. */
  syncActive(): Promise<void>;
  /** Sets the running mission. Pending answers to `syncActive` are outdated then, and ignored. */
  setActive(active: NowMission | undefined): void;
  /** Ignores the answers to all pending requests. Called on sign-out: the answers are about the previous student. */
  ignorePendingReads(): void;
}

const CLOSED_ELSEWHERE = {
  ko: '이 프로젝트의 미션이 아니라 미션 화면을 닫았어요.',
  en: 'That mission belongs to another project — closing it here.',
};

/** Time between attempts to reach the learning service. */
const RETRY_MS = 15_000;

export function createStateLoader(
  state: ViewState,
  options: CapabilityViewOptions,
  { redraw, renderHome, renderSkills }: Drawing,
  { showToast }: Toast,
  answers: Answers,
  curriculumLoaded: Promise<void>,
): StateLoader {
  const { bridge } = options;
  const reading = createRenewableSignal();
  const syncing = createRenewableSignal();
  let newestSync: Promise<void> | undefined;

  /**
   * If the learning service is slow, the first request returns cached progress. A second one with `isPatient` then
   * waits longer for the service.
   */
  async function refreshState(isPatient = false): Promise<void> {
    const signal = reading.renew();
    await curriculumLoaded;
    if (signal.aborted) return;
    const coversRead = refreshCovers();
    const foldersRead = bridge.learningPacksWithFolder().catch(() => []); // on failure, packs seem to have no folder
    const learned = await bridge.learningGetState(isPatient).catch(() => undefined); // on failure, every pack is open
    await newestSync; // otherwise, the lobby could offer to start a mission that is already running
    if (signal.aborted) return;
    state.packsWithFolder = new Set(await foldersRead);
    state.unlockFacts = learned?.unlockFacts;
    state.states = learned?.capabilities ?? [];
    if (learned) {
      state.completedMissions = new Set([...learned.completedMissionIds, ...state.locallyCompleted]);
    }
    state.stateLoaded = true;
    const isNewest = learned !== undefined && !learned.stale;
    state.isProgressRead ||= isNewest;
    renderSkills();
    renderHome();

    await coversRead;
    if (signal.aborted) return;
    renderHome();
    if (isNewest) return;
    if (learned && !isPatient)
      await refreshState(true); // the learning service may just be slow
    else setTimeout(() => signal.aborted || refreshState(true), RETRY_MS);
  }

  async function refreshCovers(): Promise<void> {
    const { current: signal } = reading;
    const covers = await bridge.learningWorldCovers().catch(() => undefined); // on failure, the default covers show
    if (!signal.aborted) state.covers = isRecord(covers) ? covers : {};
  }

  const fetchActive = () => bridge.learningGetActive().catch(() => null); // on failure, no mission shows

  function syncActive(): Promise<void> {
    newestSync = updateActive();
    return newestSync;
  }

  async function updateActive(): Promise<void> {
    const signal = syncing.renew();
    await curriculumLoaded;
    const running = await fetchActive();
    const isMisplaced = running && !state.busy && (await belongsElsewhere(running.spec));
    const confirmed = isMisplaced ? await fetchActive() : running;
    if (signal.aborted) return;
    if (confirmed?.missionRunId !== running?.missionRunId) return updateActive(); // another folder is open now
    if (isMisplaced) {
      bridge.learningAbandonMission(running.missionRunId).catch(() => undefined); // the card closes even if this fails
      setActive(undefined);
      showToast(CLOSED_ELSEWHERE[options.locale()]);
    } else {
      const { active } = state;
      if (running && !running.isFolderGone && running.missionRunId !== active?.missionRunId) {
        // The mission's start may have been interrupted before the earlier files were archived.
        void archiveEarlierWork(bridge, running.spec, running.missionRunId);
      }
      setActive(
        running?.spec && {
          mission: updateMission(running),
          missionRunId: running.missionRunId,
          conversationId: running.conversationId ?? undefined,
          results: (active?.missionRunId === running.missionRunId && active.results) || running.results,
          isFolderGone: running.isFolderGone === true && packOf(running.spec.id) !== undefined,
        },
      );
    }
    redraw();
  }

  /**
   * Returns the running mission's version in the current curriculum, and passes it on to the main process. This way,
   * corrections reach missions that are already running.
   */
  function updateMission({ spec, missionRunId }: ActiveMissionView): MissionSpec {
    const newest = currentVersionOf(spec);
    if (JSON.stringify(newest) !== JSON.stringify(spec)) {
      // This fails if the student has left the mission's folder.
      bridge.learningRenewMission(newest, missionRunId).catch(() => undefined);
    }
    return newest;
  }

  /**
   * Whether the mission belongs to a different project than the open one. Asks the main process, because the page may
   * not know yet that another folder is open.
   */
  async function belongsElsewhere(mission: MissionSpec): Promise<boolean> {
    const pack = packOf(mission.id);
    // On failure, the mission stays open.
    const scope = pack && (await bridge.conversationScopeInfo().catch(() => undefined));
    if (!scope || scope.packId === pack?.id || scope.scope === scope.freeRoot) return false;
    return scope.packId === null || findPack(scope.packId) !== undefined; // an unknown id may be the pack's old id
  }

  function setActive(active: NowMission | undefined): void {
    syncing.renew();
    if (active?.missionRunId !== state.active?.missionRunId) {
      void answers.flush(); // saves what was typed for the previous mission
      answers.invalidate();
    }
    state.active = active;
  }

  return {
    refreshState: () => refreshState(),
    refreshCovers,
    syncActive,
    setActive,
    ignorePendingReads() {
      reading.renew();
      syncing.renew();
    },
  };
}
