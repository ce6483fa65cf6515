import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { LocalizedLabel, MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import type { ProvisionResult } from '@zolt/agent-runtime/protocol/learning';
import { unlockRuleOf } from '../../learning-shared';
import { catalogue } from '../../pack-catalogue';
import { archiveEarlierWork } from '../earlier-work';
import type { LearningView } from '../learning-view';
import type { PackFolderMove } from '../options';
import { packOf } from '../pack-lookup';
import { type NowMission, newRun } from '../view-state';
import type { WorkLatch } from './work-latch';

const NOT_MOVED = {
  ko: '이 팩의 프로젝트로 옮기지 못했어요. 잠시 후 다시 시도해주세요.',
  en: "Couldn't move to this pack's project. Please try again.",
};
const FOLDER_IN_USE = {
  ko: '이 프로젝트 폴더에 이미 다른 파일이 있어요. 새 프로젝트를 만든 뒤 시작해주세요.',
  en: 'This project folder already has other files. Create a new project first.',
};
const FOLDER_RESTORED = {
  ko: '프로젝트 폴더가 없어져서, 클라우드에 있던 걸 다시 가져왔어요.',
  en: "The project's folder was gone, so your work was brought back from the cloud.",
};
const FOLDER_LOST = {
  ko: '프로젝트 폴더가 없어져서, 새 폴더에서 시작해요.',
  en: "The project's folder is gone, so you're starting in a new one.",
};
const WAITING_FOR_CLOUD = {
  ko: '클라우드 응답을 기다리고 있어요. 1분쯤 걸릴 수 있어요.',
  en: 'Waiting for the cloud to respond. This can take a minute.',
};
const NO_STARTER = { ko: '스타터를 준비하지 못했어요.', en: "Couldn't prepare the starter." };

const earlierWorkIn = (file: string): LocalizedLabel => ({
  ko: `지금까지 만든 것은 파일 탭의 ${file}에 있어요. 되찾고 싶으면 AI에게 말해요.`,
  en: `Your work so far is in the Files tab, as ${file}. Want it back? Ask the AI.`,
});

/** Starts missions and returns to running ones. Opens the pack's folder and the mission's conversation. */
export function createMissionStart(view: LearningView, { whileSignedIn }: WorkLatch) {
  const { state, options } = view;
  const { bridge } = options;
  const say = (text: LocalizedLabel) => view.showToast(text[options.locale()]);
  const sayNotMoved = () => view.showToast(options.whyNotMoved?.() ?? NOT_MOVED[options.locale()]);
  const fromCloud = <T>(answer: Promise<T>) =>
    whileSignedIn(view.explainWait(WAITING_FOR_CLOUD[options.locale()], answer));

  /** Call this only within `runExclusive`, which shows errors to the student. */
  async function startPackMission(pack: ProjectPack, mission: MissionSpec, replay: boolean): Promise<void> {
    if (!(await (replay ? returnToPack(pack) : prepareFolder(pack)))) return;

    const toCopy = replay ? replacedFiles(pack) : [];
    const starting = bridge.learningStartMission(mission, unlockRuleOf(pack), pack.id, true, toCopy);
    const run = await whileSignedIn(starting);
    if (!('missionRunId' in run)) return; // the student chose to keep the running mission
    await whileSignedIn(archiveEarlierWork(bridge, mission, run.missionRunId));
    // This mission may already have been running here. Keep its conversation and results.
    const found = await whileSignedIn(bridge.learningGetActive());
    view.setActive({
      ...newRun(mission, run.missionRunId),
      conversationId: found?.conversationId ?? undefined,
      results: found?.results,
    });
    state.collapsedRuns.delete(run.missionRunId);
    await openMissionChat();
    const lesson = catalogue.MISSION_LESSONS[mission.id];
    if (lesson) view.putLessonOnStage(lesson, false);
    else view.putWorkOnStage(false);
    options.onScopeChanged?.();
    if (run.copies) say(earlierWorkIn(run.copies.join(', ')));
  }

  /** Continues the running mission. If its folder is gone, restores the folder or starts in a new one. */
  async function resumeMission({ mission, isFolderGone }: NowMission): Promise<void> {
    const pack = packOf(mission.id);
    if (pack && isFolderGone) return startPackMission(pack, mission, false);
    // Entering the open folder again fetches newer work from the cloud. Not during a turn: the agent may be changing
    // the same files. A mission that runs outside its pack's folder stays there.
    if (pack && pack.id === options.folderPackId?.() && !state.turnInFlight) await enterPackFolder(pack);
    await openMissionChat();
  }

  async function openMissionChat(): Promise<void> {
    const id = state.active?.conversationId;
    if (id !== undefined && id !== options.currentConversationId?.()) {
      await whileSignedIn(Promise.resolve(options.openConversation?.(id)));
    }
    view.showScreen('chat');
  }

  async function enterPackFolder({ id }: ProjectPack): Promise<PackFolderMove> {
    const move = options.enterPackFolder?.(id) ?? Promise.resolve('none' as const);
    const folder = await fromCloud(move.catch(() => 'failed' as const));
    if (folder === 'restored') say(FOLDER_RESTORED);
    return folder;
  }

  /** Opens the pack's folder, from the cloud if necessary. On failure, tells the student and returns false. */
  async function returnToPack(pack: ProjectPack): Promise<boolean> {
    const folder = await enterPackFolder(pack);
    const isThere = folder === 'here' || folder === 'moved' || folder === 'restored';
    if (!isThere) sayNotMoved();
    return isThere;
  }

  /** Opens or creates the pack's folder and adds the starter. On failure, tells the student and returns false. */
  async function prepareFolder(pack: ProjectPack): Promise<boolean> {
    const title = pack.title[options.locale()];
    const folder = await enterPackFolder(pack);
    const isNew = folder === 'none' || folder === 'lost';
    const makeProject = isNew ? options.startFreshProject : undefined;
    if (folder === 'failed' || (makeProject && !(await fromCloud(makeProject(title, pack.id, pack.id))))) {
      sayNotMoved();
      return false;
    }
    if (folder === 'lost') say(FOLDER_LOST);
    let status = await provision(pack);
    if (status === 'conflict' && makeProject) {
      say({ ko: `${title} 프로젝트를 새로 만드는 중…`, en: `Creating a project for ${title}…` });
      if (!(await fromCloud(makeProject(title, undefined, pack.id)))) {
        sayNotMoved();
        return false;
      }
      status = await provision(pack);
    }
    // Other files in the pack's own folder are the student's work, not a conflict.
    const isReady = status === 'provisioned' || status === 'already' || (status === 'conflict' && !isNew);
    if (!isReady) say(status === 'conflict' ? FOLDER_IN_USE : NO_STARTER);
    return isReady;
  }

  async function provision({ templateId }: ProjectPack): Promise<ProvisionResult['status']> {
    const { status } = await whileSignedIn(bridge.learningProvisionTemplate(templateId));
    return status;
  }

  return { startPackMission, resumeMission, returnToPack };
}

/**
 * Lists the files that the agent may overwrite when the student repeats a mission: those that some missions of the pack
 * start anew.
 */
function replacedFiles({ missions }: ProjectPack): string[] {
  return [...new Set(missions.flatMap(({ id }) => catalogue.MISSION_ARCHIVES[id]?.files ?? []))];
}
