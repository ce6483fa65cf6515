import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';
import type { Mission } from './mission';
import type { Line } from './text';

/** Common fields of missions that all add to the same page. */
export const GROWING_PAGE = {
  specVersion: 1,
  scaffold: { maxLevel: 'S2', autonomy: 'A3' },
  artifact: 'index.html',
} as const satisfies Partial<Mission>;

export const EXAMPLE_INTRO: Line = [
  '다른 주제로 쓴 예시예요. 형식만 참고해요.',
  'This one is about something else. Copy only the format.',
];

/**
 * Tells the agent how the student can change an answer from an earlier mission. The agent may not edit answers, and the
 * current mission shows only its own answer box.
 */
export const EARLIER_ANSWER: LocalizedLabel = {
  ko: '앞 미션의 답을 고치고 싶다고 하면 길을 알려 줍니다: 채팅 맨 위의 "Academy"(스튜디오에서는 "Studio"), "미션 멈추기", "미션 보기", 그 미션의 "다시하기"(접혀 있으면 먼저 펼치기). 그러면 쓴 글이 담긴 답 칸이 열립니다.',
  en: 'When the student wants to change an answer of an earlier mission, tell the way: "Academy" above the chat (in the studio: "Studio"), "Stop this mission", "See missions", then "Do it again" at that mission (unfolded first if need be). Its box opens with the old text.',
};

/** For the last brief of a pack, because students may want to publish the finished page. */
export const WHAT_GOES_ONLINE: Line = [
  '공개하면 페이지와 거기 붙인 글, `data` 폴더를 누구나 볼 수 있어요.',
  'Once it’s published, anyone can see the page, everything quoted on it, and the `data` folder.',
];
