import type { Conversation, UnsentMessage } from '@zolt/agent-protocol/conversation';
import type { WorkflowState } from '@zolt/agent-protocol/workflow-types';
import { normalizeWorkflowState } from '@zolt/runner-core/workflow/workflow-state';
import { createPacedSave } from './paced-save';

/** The one live record of a conversation; every change of it is announced for saving. */
export interface LiveConversation {
  readonly record: Conversation;
  readonly workflow: WorkflowState;
  /** Applies a change to the workflow state as one saved step. */
  commitWorkflow(change: (workflow: WorkflowState) => void): void;
  /** Notes that the workflow state was changed, as one saved step. */
  workflowChanged(): void;
  /** Notes that the messages were changed, as one saved step. */
  messagesChanged(): void;
  /** Notes one of the many messages of a running turn; they may share a save. */
  messageAppended(): void;
  save(): void;
  /** Keeps a message that waits for its turn, so that it outlives the host. */
  keepUnsent(message: UnsentMessage): void;
  forgetUnsent(id: unknown): void;
  /** Saves whatever still waits for that. */
  catchUp(): void;
}

export interface LiveConversationOwner {
  /** Told of every change at once. */
  onChanged(): void;
  save(): void;
}

export function createLiveConversation(record: Conversation, owner: LiveConversationOwner): LiveConversation {
  const saving = createPacedSave(owner.save);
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
      live.save();
    },
    messageAppended() {
      owner.onChanged();
      saving.soon();
    },
    save() {
      owner.onChanged();
      saving.now();
    },
    // In the middle of an answer, of which the record holds only the beginning.
    keepUnsent({ id, text, attachments }) {
      record.unsentMessage = { id, text, ...(attachments && { attachments }) };
      saving.now();
    },
    forgetUnsent(id) {
      if (record.unsentMessage?.id !== id) return;
      delete record.unsentMessage;
      saving.now();
    },
    catchUp: saving.catchUp,
  };
  return live;
}
