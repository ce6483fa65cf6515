import type {
  ModelProvider,
  ProviderEvent,
  ProviderTurnRequest,
  ToolCallRequest,
  ToolHost,
  ToolOutcome,
} from '../engine-types';

/** An event to stream, an error to throw, or a function to run before the stream continues. */
export type ScriptStep = ProviderEvent | Error | (() => void | Promise<void>);

export interface ScriptedProvider extends ModelProvider {
  /** All requests so far. Their messages are copies, which later steps of a turn can't change. */
  readonly requests: ProviderTurnRequest[];
}

/** A model that answers the first request with the first reply, and so on. */
export function createScriptedProvider(...replies: ScriptStep[][]): ScriptedProvider {
  const requests: ProviderTurnRequest[] = [];
  return {
    name: 'scripted',
    requests,
    async *streamTurn(request) {
      requests.push({ ...request, messages: structuredClone(request.messages) });
      const reply = replies[requests.length - 1];
      if (!reply) throw new Error(`No reply is scripted for request ${requests.length}.`);
      for (const step of reply) {
        if (step instanceof Error) throw step;
        if (typeof step === 'function') await step();
        else yield step;
      }
    },
  };
}

/** Scripts a reply with text only. */
export function sayAndStop(text: string): ScriptStep[] {
  return [
    { type: 'assistant_text_delta', text },
    { type: 'stop', reason: 'end_turn' },
  ];
}

/** Scripts a reply with tool calls only. Their default ids are "call_1", "call_2" and so on. */
export function callTools(...calls: { name: string; input?: unknown; toolUseId?: string }[]): ScriptStep[] {
  return [
    ...calls.map(({ name, input = {}, toolUseId }, index) => ({
      type: 'tool_use' as const,
      toolUseId: toolUseId ?? `call_${index + 1}`,
      name,
      input,
    })),
    { type: 'stop', reason: 'tool_use' },
  ];
}

export interface RecordingToolHost extends ToolHost {
  readonly calls: ToolCallRequest[];
}

/** Creates a tool host that records its calls in the order in which they start, and responds with `answer`. */
export function createRecordingToolHost(
  answer: (request: ToolCallRequest, signal: AbortSignal) => ToolOutcome | Promise<ToolOutcome> = ({
    name,
  }) => textOutcome(`${name} done`),
): RecordingToolHost {
  const calls: ToolCallRequest[] = [];
  return {
    calls,
    async execute(request, signal) {
      calls.push(request);
      return answer(request, signal);
    },
  };
}

export function textOutcome(text: string): ToolOutcome {
  return { content: [{ type: 'text', text }], failed: false };
}

export function failedOutcome(message: string): ToolOutcome {
  return { content: [{ type: 'error', message }], failed: true };
}
