import type { MissionSpec } from '@zolt/agent-protocol/course/mission-spec';
import { escapeHtml } from '@zolt/agent-protocol/escape-html';
import type { ValidatorResultView } from '@zolt/agent-runtime/protocol/learning';
import { markdown } from '../../conversation/markdown/lazy-markdown';
import type { Locale } from '../../page-i18n';
import { icon } from '../hub-icons';
import { HUB_COPY } from '../hub-view/copy';
import { link, primary, renderRing, renderStopConfirm, secondary } from '../hub-view/pieces';
import { catalogue, missionSummary } from '../pack-catalogue';
import { renderAnswerBox } from './answer-box';
import { checkTally, countChecks } from './checks';
import { type MissionStage, stagePrimaryAction } from './mission-stage';

/** Input for rendering the now card. */
export interface NowCardView {
  mission: MissionSpec;
  /**
   * Progress in the mission's pack. Undefined if the mission belongs to no pack. `done` is missing while the progress
   * is unknown.
   */
  path: { title: string; done?: number; total: number } | undefined;
  results: readonly ValidatorResultView[] | undefined;
  /** Whether checks are running, either alone or to complete the mission. */
  running: boolean;
  working: WorkingAction | undefined;
  stage: MissionStage;
  collapsed: boolean;
  /** The text in the answer box. */
  answer: string;
  /** Tells whether the answer was saved, such as "Saved to wish.md". */
  saveNote: string;
  hint: {
    text: string | undefined;
    loading: boolean;
    /** Whether there are no more hints until the check results change. */
    exhausted: boolean;
  };
  /** Whether the mission belongs to a different conversation than the open one. */
  elsewhere: boolean;
  /** Whether the mission's folder was deleted or moved away. */
  isFolderGone: boolean;
  stopConfirm: boolean;
  locale: Locale;
}

export type WorkingAction = 'run-validators' | 'complete-mission';

export const NOW_COPY = {
  checks: { ko: '검사', en: 'Checks' },
  checking: { ko: '검사 중', en: 'Checking' },
  collapse: { ko: '접기', en: 'Collapse' },
  elsewhere: { ko: '이 대화는 미션에 기록되지 않아요', en: 'This chat is not recorded for the mission' },
  goToChat: { ko: '미션 대화로 가기', en: 'Go to the mission chat' },
};

export const PRIMARY_LABEL = {
  'open-lesson': HUB_COPY.lessonOpen,
  'run-validators': { ko: '검사해보기', en: 'Run checks' },
  'complete-mission': { ko: '미션 완료', en: 'Complete mission' },
};

type PrimaryAction = keyof typeof PRIMARY_LABEL;

const BODY_ID = 'now-card-body';

export function renderNowCard(view: NowCardView): string {
  return [
    renderNowRow(view),
    view.elsewhere ? renderNowNote(view) : '',
    view.isFolderGone ? `<p class="now-note">${HUB_COPY.folderGone[view.locale]}</p>` : '',
    view.collapsed ? '' : renderNowBody(view),
  ].join('');
}

/** Renders the top row, which stays visible when the card is collapsed. */
export function renderNowRow(view: NowCardView): string {
  const { mission, path, results, running, collapsed, locale } = view;
  const { here, passed } = countChecks(mission, results);
  const tally = running ? NOW_COPY.checking[locale] : `${NOW_COPY.checks[locale]} ${passed}/${here}`;
  const { done, total = 0 } = path ?? {};
  const ring = done === undefined ? '' : renderRing(done, total, total > 0 && done >= total);
  return `<div class="now-row">
    <button class="now-head" type="button" data-learning-action="toggle-now-card"
      aria-expanded="${!collapsed}"${collapsed ? '' : ` aria-controls="${BODY_ID}"`}>
      ${icon('chevron-right')}${ring}<span class="now-title">${escapeHtml(mission.title[locale])}</span>
    </button>
    ${here > 0 ? `<span class="now-tally">${tally}</span>` : ''}
    ${renderNowPrimary(view)}
  </div>
  ${collapsed ? renderSummary(view) : ''}`;
}

/** Renders the button for the next step. */
export function renderNowPrimary(view: NowCardView): string {
  if (view.isFolderGone) return primary('resume-mission', HUB_COPY.resume[view.locale]);
  const action = stagePrimaryAction(view.stage);
  return primary(action, PRIMARY_LABEL[action][view.locale], busyAttr(view, action));
}

function renderSummary({ mission, locale }: NowCardView): string {
  const summary = escapeHtml(missionSummary(mission, locale));
  if (!summary) return ''; // the mission has no brief
  return `<button class="now-summary" type="button" data-learning-action="toggle-now-card">${summary}</button>`;
}

export function renderNowNote({ locale }: NowCardView): string {
  return `<p class="now-note">${NOW_COPY.elsewhere[locale]} ${link('go-mission-chat', NOW_COPY.goToChat[locale])}</p>`;
}

export function renderNowBody(view: NowCardView): string {
  const { mission, path, answer, saveNote, stopConfirm, locale } = view;
  const brief = mission.brief?.[locale];
  const count = path?.done === undefined ? '' : ` · ${path.done}/${path.total}`;
  return `<div id="${BODY_ID}" class="now-body scrolls">
    ${path ? `<p class="now-path">${escapeHtml(path.title)}${count}</p>` : ''}
    ${brief ? `<div class="now-brief assistant">${markdown.renderMarkup(brief)}</div>` : ''}
    ${renderAnswerBox(mission.id, locale, answer, saveNote)}
    ${mission.validators.length > 0 ? renderChecks(view) : ''}
    ${renderHint(view)}
    <div class="now-actions">${renderDoors(view)}${renderActions(view)}</div>
    ${stopConfirm ? renderStopConfirm(locale, 'card') : link('stop-mission', HUB_COPY.stopMission[locale], '', false)}
  </div>`;
}

function renderChecks({ mission, results, running, locale }: NowCardView): string {
  const { here, passed, later, items } = checkTally(mission, results, running, locale);
  const atCompletion = { ko: ` · 완료 시 ${later}`, en: ` · ${later} at completion` }[locale];
  return `<section class="now-checks">
    <h2>${NOW_COPY.checks[locale]} <span class="now-count">${passed}/${here}${later > 0 ? atCompletion : ''}</span></h2>
    <ul class="plain-list">${items}</ul>
  </section>`;
}

function renderHint({ hint, locale }: NowCardView): string {
  const { text, loading, exhausted } = hint;
  const words = loading
    ? { ko: '생각하는 중…', en: 'Thinking…' }
    : exhausted
      ? { ko: '힌트 끝', en: 'No more hints' }
      : text
        ? { ko: '힌트 다시', en: 'Another hint' }
        : { ko: '힌트', en: 'Hint' };
  return `<div class="now-hint">
    <div aria-live="polite">${text ? `<p>${escapeHtml(text)}</p>` : ''}</div>
    ${secondary('ask-hint', words[locale], undefined, loading ? ' aria-busy="true" aria-disabled="true"' : '')}
  </div>`;
}

/** Renders the buttons that open the lesson and the student's own work. */
function renderDoors({ mission, stage, locale }: NowCardView): string {
  const hasLesson = catalogue.MISSION_LESSONS[mission.id] !== undefined && stage !== 'lesson';
  return [
    hasLesson ? secondary('open-lesson', HUB_COPY.lessonOpen[locale], 'book') : '',
    secondary('show-game', HUB_COPY.openGame[locale], 'play'),
  ].join('');
}

function renderActions(view: NowCardView): string {
  const { mission, stage, locale } = view;
  const offer = (action: PrimaryAction) =>
    action === stagePrimaryAction(stage)
      ? ''
      : secondary(action, PRIMARY_LABEL[action][locale], undefined, busyAttr(view, action));
  return [
    mission.validators.length > 0 ? offer('run-validators') : '',
    offer('complete-mission'),
    link('toggle-now-card', NOW_COPY.collapse[locale], '', false),
  ].join('');
}

const busyAttr = ({ running, working }: NowCardView, action: PrimaryAction) =>
  running && working === action ? ' aria-busy="true"' : '';
