import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import type { ToolDefinition } from '@zolt/agent-protocol/tools';
import type { ToolCallRequest, ToolHost } from '@zolt/runner-core/engine-types';

/** A tool that the agent can call: its definition for the model, and the function that runs it. */
export interface ToolRegistration {
  readonly definition: ToolDefinition;
  /** Runs a call whose input matches the tool's schema. Returns failures as error items. */
  execute(request: ToolCallRequest, signal: AbortSignal): Promise<ToolContentItem[]>;
  /**
   * Returns a reason if the call must not run now. Called before the student is asked to approve the call, and again
   * right before `execute`. The input matches the schema.
   */
  refuse?(input: unknown): Promise<string | undefined>;
}

export interface CatalogToolHost extends ToolHost {
  /** All tools of the host, in the order in which they are sent to the model. */
  readonly catalog: readonly ToolDefinition[];
}
