import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { isRecord } from '@zolt/agent-protocol/records';
import type { ActiveMissionView } from '@zolt/agent-runtime/protocol/learning';
import { createRenewableSignal } from '../../renewable-signal';
import type { Answers } from './answers';
import type { Drawing } from './drawing';
import { putEarlierWorkAside } from './earlier-work';
import type { CapabilityViewOptions } from './options';
import { findPack, newestForm, packOf } from './pack-lookup';
import type { Toast } from './toast';
import type { NowMission, ViewState } from './view-state';

/** Brings the page's picture in step with the main process. Answers that something newer has overtaken are dropped. */
export interface Sync {
  /** Reads what the student has learned. */
  refreshState(): Promise<void>;
  /** Reads how the student's own work looks. */
  refreshCovers(): Promise<void>;
  /** Reads which mission runs. */
  syncActive(): Promise<void>;
  /** What the page knows first; whatever is on its way is older. */
  setActive(active: NowMission | undefined): void;
  /** Whoever has asked is gone. */
  dropAnswers(): void;
}

const CLOSED_ELSEWHERE = {
  ko: '이 프로젝트의 미션이 아니라 미션 화면을 닫았어요.',
  en: 'That mission belongs to another project — closing it here.',
};

/** How soon a learning service that could not be reached is asked again. */
const RETRY_MS = 15_000;

export function createSync(
  state: ViewState,
  options: CapabilityViewOptions,
  { redraw, renderHome, renderSkills }: Drawing,
  { showToast }: Toast,
  answers: Answers,
  curriculumLoaded: Promise<void>,
): Sync {
  const { bridge } = options;
  const reading = createRenewableSignal();
  const syncing = createRenewableSignal();
  let newestSync: Promise<void> | undefined;

  /** The first time, nobody waits long: the lobby shows what this computer knows. */
  async function refreshState(isPatient = false): Promise<void> {
    const signal = reading.renew();
    await curriculumLoaded;
    if (signal.aborted) return;
    const coversRead = refreshCovers();
    const foldersRead = bridge.learningPacksWithFolder().catch(() => []); // then the lobby says nothing of them
    const learned = await bridge.learningGetState(isPatient).catch(() => undefined); // every pack is open then
    await newestSync; // the lobby would offer to start what is running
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
      await refreshState(true); // the newest may only have been late
    else setTimeout(() => signal.aborted || refreshState(true), RETRY_MS);
  }

  async function refreshCovers(): Promise<void> {
    const { current: signal } = reading;
    const covers = await bridge.learningWorldCovers().catch(() => undefined); // every pack has a drawn one
    if (!signal.aborted) state.covers = isRecord(covers) ? covers : {};
  }

  const askActive = () => bridge.learningGetActive().catch(() => null); // shown as no mission

  function syncActive(): Promise<void> {
    newestSync = followActive();
    return newestSync;
  }

  async function followActive(): Promise<void> {
    const signal = syncing.renew();
    await curriculumLoaded;
    const running = await askActive();
    const isStray = running && !state.busy && (await belongsElsewhere(running.spec));
    const confirmed = isStray ? await askActive() : running;
    if (signal.aborted) return;
    if (confirmed?.missionRunId !== running?.missionRunId) return followActive(); // the folder has changed meanwhile
    if (isStray) {
      bridge.learningAbandonMission(running.missionRunId).catch(() => undefined); // the card is closed all the same
      setActive(undefined);
      showToast(CLOSED_ELSEWHERE[options.locale()]);
    } else {
      const { active } = state;
      if (running && !running.isFolderGone && running.missionRunId !== active?.missionRunId) {
        void putEarlierWorkAside(bridge, running.spec, running.missionRunId); // its start may have been broken off
      }
      setActive(
        running?.spec && {
          mission: takeNewestForm(running),
          missionRunId: running.missionRunId,
          conversationId: running.conversationId ?? undefined,
          results: (active?.missionRunId === running.missionRunId && active.results) || running.results,
          isFolderGone: running.isFolderGone === true && packOf(running.spec.id) !== undefined,
        },
      );
    }
    redraw();
  }

  /** Whoever is stuck on a fault of the mission gets on once the course has been mended. */
  function takeNewestForm({ spec, missionRunId }: ActiveMissionView): MissionSpec {
    const newest = newestForm(spec);
    if (JSON.stringify(newest) !== JSON.stringify(spec)) {
      bridge.learningRenewMission(newest, missionRunId).catch(() => undefined); // it runs elsewhere by now
    }
    return newest;
  }

  /** Asks afresh: what the page knows of its folder may be older than the move that brought the mission. */
  async function belongsElsewhere(mission: MissionSpec): Promise<boolean> {
    const pack = packOf(mission.id);
    const scope = pack && (await bridge.conversationScopeInfo().catch(() => undefined)); // then it stays
    if (!scope || scope.packId === pack?.id || scope.scope === scope.freeRoot) return false;
    return scope.packId === null || findPack(scope.packId) !== undefined; // a pack may have got another name
  }

  function setActive(active: NowMission | undefined): void {
    syncing.renew();
    if (active?.missionRunId !== state.active?.missionRunId) {
      void answers.flush(); // the student may have written on while the folder changed
      answers.expectNewerFiles();
    }
    state.active = active;
  }

  return {
    refreshState: () => refreshState(),
    refreshCovers,
    syncActive,
    setActive,
    dropAnswers() {
      reading.renew();
      syncing.renew();
    },
  };
}
