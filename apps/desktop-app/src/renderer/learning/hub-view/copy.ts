import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';
import type { Locale } from '../../page-i18n';

export const HUB_COPY = {
  firstVisit: { ko: '처음 왔어요', en: 'First visit' },
  progressUnknown: { ko: '지금까지 한 미션을 아직 불러올 수 없어요', en: "Can't load your progress yet" },
  loading: { ko: '불러오는 중…', en: 'Loading…' },
  otherGames: { ko: '다른 프로젝트', en: 'Other projects' },
  nextGames: {
    ko: '다음 프로젝트 — 새 폴더에서 시작해요',
    en: 'Next project — starts in a new folder',
  },
  nextMission: { ko: '다음 미션', en: 'Next mission' },
  start: { ko: '시작하기', en: 'Start' },
  keepBuilding: { ko: '이어서 만들기', en: 'Keep building' },
  resume: { ko: '이어서 하기', en: 'Resume' },
  openGame: { ko: '결과물 열기', en: 'Open my work' },
  challenge: { ko: '도전하기', en: 'Take the challenge' },
  seeMissions: { ko: '미션 보기', en: 'See missions' },
  lookBack: { ko: '미션 다시 보기', en: 'Look back' },
  stopMission: { ko: '미션 멈추기', en: 'Stop this mission' },
  stopAsk: {
    ko: '정말 멈출까요? 지금까지 한 건 남아요. 허브에서 다시 이어갈 수 있어요.',
    en: "Stop for now? What you've done stays. You can pick it up again from the hub.",
  },
  stopGo: { ko: '멈추기', en: 'Stop' },
  stopKeep: { ko: '계속하기', en: 'Keep going' },
  startHere: { ko: '여기서 시작', en: 'Start here' },
  continueHere: { ko: '여기서 이어서', en: 'Continue here' },
  inProgressBubble: { ko: '하던 중', en: 'In progress' },
  hereChip: { ko: '지금 여기', en: 'You are here' },
  inProgressChip: { ko: '진행 중', en: 'In progress' },
  doneChip: { ko: '완성', en: 'Done' },
  activeNote: {
    ko: '하던 대화가 그대로 있어요. 검사 결과도 남아 있어요.',
    en: 'Your chat is right where you left it. So are the check results.',
  },
  folderGone: {
    ko: '프로젝트 폴더가 없어졌어요. 이어서 하기를 누르면 다시 만들어요.',
    en: "This project's folder is gone. Press Resume to make it again.",
  },
  freeName: { ko: '자유 작업실', en: 'Free studio' },
  freeBlurb: { ko: '미션 없이 그냥 만들어요.', en: 'Just build, no missions.' },
  freeParked: {
    ko: '미션은 여기 두고 가요. 돌아오면 이어서 해요.',
    en: 'Your mission stays here. Come back and resume.',
  },
  comingSpaces: { ko: '준비 중인 공간', en: 'Coming later' },
  otherSpaces: { ko: '다른 공간', en: 'Other spaces' },
  justFree: { ko: '미션 없이', en: 'Without missions' },
  more: { ko: '자세히', en: 'Details' },
  comingSoon: { ko: '제작 예정', en: 'Coming soon' },
  newFolder: { ko: '새 폴더에서 시작해요', en: 'Starts in a new folder' },
  skills: { ko: '배우는 스킬', en: "Skills you're building" },
  notYet: { ko: '아직', en: 'not yet' },
  lessonOpen: { ko: '수업 보기', en: 'Open lesson' },
  lessonHas: { ko: '수업 있음', en: 'Has a lesson' },
  seeFinished: { ko: '끝낸 미션 {n}개 보기', en: 'See {n} finished mission{s}' },
  again: { ko: '다시하기', en: 'Do it again' },
  pace: {
    ko: '오늘은 되는 만큼. 하나만 끝내도 충분해요.',
    en: 'As far as you get today. One is plenty.',
  },
  spacesIntro: {
    ko: '아직 만들고 있는 공간이에요. 콘텐츠가 생기면 여기서 열려요.',
    en: 'These are still being built. They open here once there is something inside.',
  },
  spacesTitle: { ko: '준비 중인 공간', en: 'Coming later' },
} satisfies Record<string, LocalizedLabel>;

export const countOf = {
  missions: (n: number, locale: Locale) => ({ ko: `${n}개 미션`, en: `${n} mission${plural(n)}` })[locale],
  remaining: (n: number, locale: Locale) => ({ ko: `${n}개 남음`, en: `${n} to go` })[locale],
  lessons: (n: number, locale: Locale) => ({ ko: `수업 ${n}개`, en: `${n} lesson${plural(n)}` })[locale],
};

export const plural = (n: number) => (n === 1 ? '' : 's');
