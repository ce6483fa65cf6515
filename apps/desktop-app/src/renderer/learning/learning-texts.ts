import type { LocalizedLabel } from '@zolt/agent-protocol/course/mission-spec';
import { errorMessageOf } from '@zolt/agent-protocol/errors';
import { failureOf } from '@zolt/agent-protocol/failures';
import { translate } from '@zolt/agent-runtime/i18n/catalog';
import type { AssessResult } from '@zolt/agent-runtime/protocol/learning';
import type { Locale } from '../page-i18n';
import { CAPABILITY_LABELS, label } from './learning-shared';

/** Error messages for the student, keyed by error code. */
const ERROR_TEXTS = {
  not_signed_in: { ko: '로그인이 필요해요.', en: 'Sign in first.' },
  no_workspace: { ko: '먼저 프로젝트를 열어주세요.', en: 'Open a project first.' },
  learning_busy: {
    ko: '검사가 아직 진행 중이에요. 잠시만요.',
    en: 'A check is still running — one moment.',
  },
  conversation_switched: {
    ko: '화면이 바뀌어서 취소됐어요. 다시 시도해주세요.',
    en: 'The screen changed, so that was cancelled. Try again.',
  },
  mission_already_active: {
    ko: '진행 중인 미션이 있어요. 이어서 할게요.',
    en: 'A mission is already in progress — picking it back up.',
  },
  no_active_mission: { ko: '이 미션은 이미 끝났어요.', en: 'That mission has already ended.' },
  invalid_mission_spec: { ko: '미션 정보가 잘못됐어요.', en: "This mission's data is invalid." },
  assessment_in_progress: {
    ko: '검사가 진행 중이에요. 잠시 후 다시 완료를 눌러주세요.',
    en: 'A check is in progress — press complete again shortly.',
  },
  invalid_scaffold_level: { ko: '도움 수준을 바꿀 수 없었어요.', en: "Couldn't change the support level." },
  checks_failed: {
    ko: '아직 통과하지 못한 검사가 있어요. 검사해보기로 확인하고, 고친 뒤 다시 완료를 눌러주세요.',
    en: "Some checks haven't passed yet. Run the checks, fix what fails, then complete again.",
  },
  assess_unavailable: {
    ko: '검사는 전부 통과했는데 인터넷이 없어 기록하지 못했어요. 연결되면 완료를 다시 눌러주세요. 지금까지 한 건 그대로 남아 있어요.',
    en: "Every check passed, but there's no connection to record it. Press complete again once you're back online — nothing you've done is lost.",
  },
  eval_harness_unrestored: {
    ko: '채점기를 원본으로 되돌리지 못해 검사를 멈췄어요. 프로젝트를 다시 열거나 스타터를 다시 받아주세요.',
    en: "Couldn't restore the original grader, so the checks were stopped. Reopen the project or fetch the starter again.",
  },
  mission_run_not_found: {
    ko: '이 미션에서 Agent와 나눈 대화가 없어 검사할 기록이 없어요. Agent와 함께 작업한 뒤에 완료를 눌러주세요.',
    en: "There's no record to check — this mission has no conversation with the Agent yet. Work with the Agent, then complete.",
  },
  sign_in_ended: {
    ko: '검사는 전부 통과했는데 로그인이 풀려 있어요. 채팅에 나온 버튼으로 다시 로그인한 뒤 완료를 눌러주세요.',
    en: "All checks passed, but you've been signed out. Sign in again with the button in the chat, then complete.",
  },
  service_trouble: {
    ko: '검사는 전부 통과했는데 Zolt 서버에 문제가 생겼어요. 잠시 후 완료를 다시 눌러주세요.',
    en: 'All checks passed, but Zolt is having problems right now. Press complete again in a moment.',
  },
  learning_timeout: {
    ko: '서버 응답이 늦어요. 잠시 후 다시 시도해주세요.',
    en: 'The server is slow to respond. Try again in a moment.',
  },
} satisfies Record<string, LocalizedLabel>;

type ErrorCode = keyof typeof ERROR_TEXTS;

const ANY_CODE = new RegExp(Object.keys(ERROR_TEXTS).join('|'));
const UNKNOWN_ERROR = {
  ko: '문제가 생겼어요. 다시 시도해주세요.',
  en: 'Something went wrong. Try again.',
};

/**
 * Returns an error message for the student. `resync` is true if the page is wrong about which mission is running, and
 * has to ask the main process again.
 */
export function humanizeLearningError(error: unknown, locale: Locale): { text: string; resync: boolean } {
  const code = ANY_CODE.exec(errorMessageOf(error))?.[0] as ErrorCode | undefined;
  const failure = failureOf(error); // such as a full disk
  return {
    text:
      (code && ERROR_TEXTS[code][locale]) ??
      (failure && translate(locale, `error.${failure.code}`, { ...failure })) ??
      UNKNOWN_ERROR[locale],
    resync: code === 'mission_already_active' || code === 'no_active_mission',
  };
}

export function levelUpToastText(assessment: Pick<AssessResult, 'levelUps'>, locale: Locale): string {
  const levelUps = assessment.levelUps.map(
    ({ capabilityId, previousLevel, nextLevel }) =>
      `${label(CAPABILITY_LABELS, capabilityId, locale)} Lv.${previousLevel} → ${nextLevel}`,
  );
  if (levelUps.length > 0) return `${{ ko: '레벨 업!', en: 'Level up!' }[locale]} ${levelUps.join(', ')}`;
  return { ko: '미션 완료! 증거가 기록됐어요.', en: 'Mission complete! Evidence recorded.' }[locale];
}
