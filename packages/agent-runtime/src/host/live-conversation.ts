import type { Conversation, UnsentMessage } from '@zolt/agent-protocol/conversation';
import type { WorkflowState } from '@zolt/agent-protocol/workflow-types';
import { normalizeWorkflowState } from '@zolt/runner-core/workflow/workflow-state';
import { createPacedSave } from './paced-save';

/** The only live copy of a conversation. Every change needs a call of one of these methods, which saves it. */
export interface LiveConversation {
  readonly record: Conversation;
  readonly workflow: WorkflowState;
  /** Changes the workflow state and saves it. */
  commitWorkflow(change: (workflow: WorkflowState) => void): void;
  /** Call this after changing the workflow state, to save it. */
  workflowChanged(): void;
  /** Call this after changing the messages, to save them. */
  messagesChanged(): void;
  /** Call this after each new message of a running turn. Several messages may share a save. */
  messageAppended(): void;
  save(): void;
  /** Saves a queued message in the record, where a later host can still find it. */
  keepUnsent(message: UnsentMessage): void;
  forgetUnsent(id: unknown): void;
  /** Saves at once what `messageAppended` has not saved yet. */
  catchUp(): void;
}

export interface LiveConversationOwner {
  /** Called at once when the messages or the workflow state have changed. */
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
    // Does not call `onChanged`, which would mark the events of an unfinished answer as part of the record.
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
