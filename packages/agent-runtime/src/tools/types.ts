import type { ToolContentItem } from '@zolt/agent-protocol/conversation';
import type { ToolDefinition } from '@zolt/agent-protocol/tools';
import type { ToolCallRequest, ToolHost } from '@zolt/runner-core/engine-types';

/** A tool as a host serves it: what the model is told of it, and what runs a call. */
export interface ToolRegistration {
  readonly definition: ToolDefinition;
  /** Called with valid input only. Reports its failures as error items. */
  execute(request: ToolCallRequest, signal: AbortSignal): Promise<ToolContentItem[]>;
  /** Why the call must not run as things are. Asked with valid input only: before anybody allows it, and after that. */
  refuse?(input: unknown): Promise<string | undefined>;
}

export interface CatalogToolHost extends ToolHost {
  /** One definition for each tool that the host serves, in the order in which the model is offered them. */
  readonly catalog: readonly ToolDefinition[];
}
