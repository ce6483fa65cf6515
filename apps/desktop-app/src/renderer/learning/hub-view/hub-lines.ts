import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { countDone, nextMission, startsInNewFolder } from '../pack-progress';
import { HUB_COPY } from './copy';
import type { HeroPick } from './hero-pick';
import type { HubState } from './hub-state';
import { formatLastPracticed } from './last-practiced';

/** The greeting at the top of the hub. */
export interface HubLines {
  line: string;
  /** Where the student left off, such as "Last time Mar 5 · up to 2/4". */
  recap?: string | undefined;
}

export function hubLines(
  state: HubState,
  pick: HeroPick | undefined,
  practice: MissionSpec | undefined,
): HubLines {
  const { packs, completed, isProgressUnknown, states, locale, now = new Date() } = state;
  const date = formatLastPracticed(states, locale, now);
  const lastTime = date && { ko: `지난번 ${date}`, en: `Last time ${date}` }[locale];
  if (practice) {
    const title = practice.title[locale];
    const line = { ko: `${title} — 하던 미션이 있어요.`, en: `${title} — a mission is waiting.` };
    return { line: line[locale], recap: lastTime };
  }
  if (!pick) return { line: { ko: '아직 열린 프로젝트가 없어요.', en: 'No project is open yet.' }[locale] };

  const title = pick.pack.title[locale];
  if (isProgressUnknown) {
    const waiting = { ko: `${title} — 하던 미션이 있어요.`, en: `${title} — a mission is waiting.` };
    const unknown = HUB_COPY.progressUnknown[locale];
    return pick.status === 'active' ? { line: waiting[locale], recap: unknown } : { line: unknown };
  }
  const count = `${pick.done}/${pick.pack.missions.length}`;
  if (pick.status === 'fresh') {
    const isNewcomer = packs.every((pack) => countDone(pack, completed) === 0);
    const isFirstVisit = completed.size === 0; // `completed` covers all spaces, `packs` only the shown one
    const line = isNewcomer
      ? { ko: `만들면서 배우는 곳. 첫 프로젝트는 ${title}.`, en: `Learn by building. First up: ${title}.` }
      : {
          ko: `새 프로젝트 — ${title}. 첫 미션부터 시작해요.`,
          en: `New project — ${title}. Start from the first mission.`,
        };
    return { line: line[locale], recap: isFirstVisit ? HUB_COPY.firstVisit[locale] : lastTime };
  }
  const line = {
    complete: nextStartsInNewFolder(state)
      ? {
          ko: `${title} 완성! 다음 프로젝트는 새 폴더에서 시작해요.`,
          en: `${title} done! The next project starts in a new folder.`,
        }
      : { ko: `${title} 완성!`, en: `${title} done!` },
    active: {
      ko: `${title} ${count} — 하던 미션이 있어요.`,
      en: `${title} ${count} — a mission is waiting.`,
    },
    progress: {
      ko: `${title} ${count} — 이어서 만들어요.`,
      en: `${title} ${count} — pick up where you left off.`,
    },
  }[pick.status];
  const upTo = { ko: `${lastTime} · ${count}까지`, en: `${lastTime} · up to ${count}` };
  return { line: line[locale], recap: lastTime && pick.done > 0 ? upTo[locale] : lastTime };
}

/** Whether every unfinished project would start in a new folder. False if all projects are finished. */
export function nextStartsInNewFolder(state: HubState): boolean {
  const open = state.packs.filter((pack) => nextMission(pack, state.completed));
  return open.length > 0 && open.every((pack) => startsInNewFolder(pack, state));
}
