import type { ProjectPack } from '@zolt/agent-protocol/course/curriculum';
import type { LocalizedLabel, MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import type { ProvisionResult } from '@zolt/agent-runtime/protocol/learning';
import { unlockRuleOf } from '../../learning-shared';
import { catalogue } from '../../pack-catalogue';
import { putEarlierWorkAside } from '../earlier-work';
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
  en: "The project's folder was gone. Your work is back from the cloud.",
};
const FOLDER_LOST = {
  ko: '프로젝트 폴더가 없어져서, 새 폴더에서 시작해요.',
  en: "The project's folder is gone, so you're starting in a new one.",
};
const WAITING_FOR_CLOUD = {
  ko: '클라우드의 답을 기다리고 있어요. 1분쯤 걸릴 수 있어요.',
  en: 'Waiting for the cloud to answer. This can take a minute.',
};
const NO_STARTER = { ko: '스타터를 준비하지 못했어요.', en: "Couldn't prepare the starter." };

const earlierWorkIn = (file: string): LocalizedLabel => ({
  ko: `지금까지 만든 것은 파일 탭의 ${file}에 있어요. 되찾고 싶으면 AI에게 말해요.`,
  en: `Your work so far is in the Files tab, as ${file}. Want it back? Ask the AI.`,
});

/** Leads the student from a press on a mission to the mission beside the chat. */
export function createMissionStart(view: LearningView, { stillHere }: WorkLatch) {
  const { state, options } = view;
  const { bridge } = options;
  const say = (text: LocalizedLabel) => view.showToast(text[options.locale()]);
  const sayNotMoved = () => view.showToast(options.whyNotMoved?.() ?? NOT_MOVED[options.locale()]);
  const fromCloud = <T>(answer: Promise<T>) =>
    stillHere(view.explainWait(WAITING_FOR_CLOUD[options.locale()], answer));

  /** Runs under the latch. Whatever stops it has been said, here or by the chat page. */
  async function startPackMission(pack: ProjectPack, mission: MissionSpec, replay: boolean): Promise<void> {
    if (!(await (replay ? returnToPack(pack) : prepareFolder(pack)))) return;

    const toCopy = replay ? replacedFiles(pack) : [];
    const starting = bridge.learningStartMission(mission, unlockRuleOf(pack), pack.id, true, toCopy);
    const run = await stillHere(starting);
    if (!('missionRunId' in run)) return; // the student keeps the mission that runs
    await stillHere(putEarlierWorkAside(bridge, mission, run.missionRunId));
    const found = await stillHere(bridge.learningGetActive()); // it may have waited here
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

  /** It goes on from what the student did last. Where its folder is gone, it needs another one first. */
  async function resumeMission({ mission, isFolderGone }: NowMission): Promise<void> {
    const pack = packOf(mission.id);
    if (pack && isFolderGone) return startPackMission(pack, mission, false);
    // Outside of its pack's folder it stays where it is, and no file changes under the agent's hands.
    if (pack && pack.id === options.folderPackId?.() && !state.turnInFlight) await enterPackFolder(pack);
    await openMissionChat();
  }

  /** A mission goes on in its own conversation. */
  async function openMissionChat(): Promise<void> {
    const id = state.active?.conversationId;
    if (id !== undefined && id !== options.currentConversationId?.()) {
      await stillHere(Promise.resolve(options.openConversation?.(id)));
    }
    view.showScreen('chat');
  }

  async function enterPackFolder({ id }: ProjectPack): Promise<PackFolderMove> {
    const move = options.enterPackFolder?.(id) ?? Promise.resolve('none' as const);
    const folder = await fromCloud(move.catch(() => 'failed' as const));
    if (folder === 'restored') say(FOLDER_RESTORED);
    return folder;
  }

  /** What was made in a finished mission may be gone, or on another computer. */
  async function returnToPack(pack: ProjectPack): Promise<boolean> {
    const folder = await enterPackFolder(pack);
    const isThere = folder === 'here' || folder === 'moved' || folder === 'restored';
    if (!isThere) sayNotMoved();
    return isThere;
  }

  /** Makes sure that the student stands in a folder with the pack's starter. */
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
    // In the pack's own folder the other files are the student's work.
    const isReady = status === 'provisioned' || status === 'already' || (status === 'conflict' && !isNew);
    if (!isReady) say(status === 'conflict' ? FOLDER_IN_USE : NO_STARTER);
    return isReady;
  }

  async function provision({ templateId }: ProjectPack): Promise<ProvisionResult['status']> {
    const { status } = await stillHere(bridge.learningProvisionTemplate(templateId));
    return status;
  }

  return { startPackMission, resumeMission, returnToPack };
}

/** What grows from mission to mission, and begins anew in some of them. */
function replacedFiles({ missions }: ProjectPack): string[] {
  return [...new Set(missions.flatMap(({ id }) => catalogue.MISSION_ARCHIVES[id]?.files ?? []))];
}
