import { escapeHtml } from '@zolt/agent-protocol/escape-html';
import type { Locale } from '../../page-i18n';
import { secondary } from '../hub-view/pieces';
import { answerBoxOf } from '../pack-catalogue';

/**
 * Renders the text box for the student's answer, which is saved as a project file. Not every mission asks for an
 * answer.
 */
export function renderAnswerBox(missionId: string, locale: Locale, typed = '', saveNote = ''): string {
  const box = answerBoxOf(missionId);
  if (!box) return '';
  const label = escapeHtml(box.label[locale]);
  return `<div class="now-answer field">
    <span class="now-answer-label" aria-hidden="true">${label}</span>
    <textarea rows="3" aria-label="${label}" placeholder="${escapeHtml(box.placeholder[locale])}"
      data-mission-answer="${escapeHtml(missionId)}">${'\n'}${escapeHtml(typed)}</textarea>
    <div class="field-actions">
      <span role="status">${escapeHtml(saveNote)}</span>
      ${secondary('save-answer', { ko: '저장', en: 'Save' }[locale])}
    </div>
  </div>`;
}
