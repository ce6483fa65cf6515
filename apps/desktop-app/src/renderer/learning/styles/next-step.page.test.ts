import { expect, test } from 'vitest';
import { createTestPage } from '../../testing/test-page';
import { link, primary, secondary } from '../hub-view/pieces';
import '../../styles/index.css';
import './index.css';

test('the accent colour marks the next step, but not a lesson that is already open or the check of an empty answer', async () => {
  const { el } = createTestPage();
  const offer = (first: string, answer = '') => {
    el.learningNowCard.innerHTML = `<div class="now-row">${primary(first, first)}</div>
      <div class="now-body">${answer}<div class="now-actions">${secondary('run-validators', 'run-validators')}</div></div>`;
  };
  for (const part of [el.chatScreen, el.learningNowCard, el.missionBlock]) part.hidden = false;
  el.missionStarter.textContent = 'the sentence';
  const strong = () =>
    [...el.chatColumn.querySelectorAll('.now-card button, #empty-mission button')]
      .filter(
        (button) =>
          button.checkVisibility() && getComputedStyle(button).backgroundColor === 'rgb(255, 212, 59)',
      )
      .map(({ textContent }) => textContent.trim());

  offer('open-lesson');
  await expect.poll(strong).toEqual(['the sentence']);
  el.learningNowCard.insertAdjacentHTML('beforeend', link('go-mission-chat', 'In another chat'));
  await expect.poll(strong).toEqual(['open-lesson']);
  el.missionBlock.hidden = true;
  offer('open-lesson');
  await expect.poll(strong).toEqual(['open-lesson']);
  el.previewPane.hidden = false;
  document.querySelector('#pane-tab-lesson')?.setAttribute('aria-selected', 'true');
  await expect.poll(strong).toEqual(['run-validators']);

  const answer = '<div class="now-answer"><textarea placeholder="What is missing?"></textarea></div>';
  offer('open-lesson', answer);
  await expect.poll(strong).toEqual([]);
  el.previewPane.hidden = true;
  offer('run-validators', answer);
  await expect.poll(strong).toEqual([]);
  el.learningNowCard.querySelector('textarea')?.append('Trees');
  await expect.poll(strong).toEqual(['run-validators']);
});
