import type { Conversation } from '@zolt/agent-protocol/conversation';
import type { WorkflowState } from '@zolt/agent-protocol/workflow-types';
import { normalizeWorkflowState } from '@zolt/runner-core/workflow-state';

/** The one live record of a conversation; every change of it is announced for saving. */
export interface LiveConversation {
  readonly record: Conversation;
  readonly workflow: WorkflowState;
  /** Applies a change to the workflow state as one saved step. */
  commitWorkflow(change: (workflow: WorkflowState) => void): void;
  /** Notes that the workflow state was changed, as one saved step. */
  workflowChanged(): void;
  /** Notes that the messages were changed. */
  messagesChanged(): void;
  save(): void;
}

export function createLiveConversation(record: Conversation, save: () => void): LiveConversation {
  const workflow = normalizeWorkflowState(record.workflow);
  record.workflow = workflow;
  const live: LiveConversation = {
    record,
    workflow,
    commitWorkflow(change) {
      change(workflow);
      live.workflowChanged();
    },
    workflowChanged() {
      workflow.stateRevision += 1;
      workflow.updatedAt = new Date().toISOString();
      live.messagesChanged();
    },
    messagesChanged() {
      record.updatedAt = new Date().toISOString();
      save();
    },
    save,
  };
  return live;
}
