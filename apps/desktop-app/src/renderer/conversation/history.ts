import type { HydratedHistoryPayload, HydratedMessage } from '@zolt/agent-runtime/protocol';
import { createPart } from '../dom';
import type { Page, PageModule } from '../page';
import { markdown } from './markdown/lazy-markdown';
import { foldToolTrace } from './work/tool-trace-fold';

/** Redraws a stored conversation. */
export interface History {
  /** Redraws the whole column; without a payload it shows that there is nothing yet. */
  renderHistoryPayload(payload: HydratedHistoryPayload | undefined): void;
}

export function createHistory(page: Page): PageModule<History> {
  const { t, el } = page;

  function renderHistoryPayload(payload: HydratedHistoryPayload | undefined): void {
    page.column.clearConversationColumn();
    if (payload) {
      page.session.setActiveConversation(payload.conversationId);
      page.session.followStream(payload.streamId);
      el.messages.hidden = true; // or the browser would lay out the column anew for every piece
      for (const message of payload.messages) {
        renderMessage(message);
        if (!isAtWork(message, payload)) page.tools.settleWorkGroup();
      }
      el.messages.hidden = false;
      for (const request of payload.pendingApprovals ?? []) page.approvals.renderApprovalCard(request);
      renderEnding(payload);
      if (payload.waitingMessage) page.composer.restoreWaitingMessage(payload.waitingMessage);
      page.session.setInflight(payload.turnInFlight === true);
    }
    page.column.attachEmptyStateIfBlank();
    page.column.scrollToBottom();
  }

  function renderMessage({ role, text, toolCalls, attachments }: HydratedMessage): void {
    if (role === 'user') {
      if (text || attachments?.length) page.column.appendUserMessage(text, attachments);
      return;
    }
    if (text) appendHydratedAssistantMessage(text);
    const shown = toolCalls.filter(({ name }) => name !== 'todo_write');
    page.tools.whileRestoring(() => {
      for (const { name, count, status, toolUseId } of foldToolTrace(shown)) {
        page.tools.upsertToolCall({
          toolUseId,
          toolName: name,
          state: status,
          count,
          ...(count > 1 && { note: t('tool.repeatCount', { n: count }) }),
        });
      }
    });
  }

  function appendHydratedAssistantMessage(text: string): void {
    const bubble = createPart('div', 'message assistant');
    const body = createPart('div', 'message-body');
    markdown.renderMarkdownInto(body, text, t);
    bubble.append(body);
    page.column.placeInColumn(bubble);
  }

  /** What the last turn ended with, as far as its messages do not tell. */
  function renderEnding({ terminalEvent, workflow }: HydratedHistoryPayload): void {
    if (workflow?.block && !workflow.pendingPlan) page.column.appendErrorMessage(workflow.block.reason);
    if (terminalEvent?.type === 'turn_failed') {
      page.column.appendErrorMessage(terminalEvent.errorMessage, terminalEvent.turnId);
    }
    if (terminalEvent?.type === 'turn_completed')
      page.column.appendTruncationNotice(terminalEvent.stopReason);
  }

  return { verbs: { renderHistoryPayload } };
}

/** Whether the running turn still waits for a tool that this message called. */
function isAtWork(message: HydratedMessage, { turnInFlight, messages }: HydratedHistoryPayload): boolean {
  const isNewest = turnInFlight === true && message === messages.at(-1);
  return isNewest && message.toolCalls.some(({ status }) => status === 'running');
}
