/**
 * Defines the names and event shapes of a streaming protocol, plus run-time guards that narrow an
 * unknown value to them. `isCloudV2StreamEvent` chooses a branch by `type` and leaves the field
 * checks to the small helpers around it. The guards keep no state and return only a verdict, not a
 * reason.
 */
export const CLOUD_V2_PROTOCOL_VERSION = '2';
export const CLOUD_V2_PROTOCOL_HEADER = 'Zolt-Protocol-Version';
/** Sign-in token of the person who started the turn, if the request's bearer token belongs to somebody else. */
export const ON_BEHALF_OF_HEADER = 'Zolt-On-Behalf-Of';
export const CLOUD_V2_STREAM_PATH = '/v2/agent/stream';

export type StopReason = 'end_turn' | 'tool_use' | 'max_tokens' | 'error';

export interface TokenCounts {
  inputTokens?: number;
  outputTokens?: number;
  cacheReadTokens?: number;
}

/** One line of the model stream. */
export type CloudV2StreamEvent =
  | { type: 'assistant_text_delta'; text: string }
  | { type: 'reasoning_delta'; text: string }
  | { type: 'web_search'; status: 'started' | 'completed'; query?: string }
  | { type: 'heartbeat' }
  | { type: 'tool_use'; toolUseId: string; name: string; input: unknown }
  | ({ type: 'usage' } & TokenCounts)
  | { type: 'stop'; reason: StopReason; message?: string; endTurn?: boolean; assistantMessageId?: string };

/**
 * Typed as `unknown[]` so that `includes` takes any value without a cast, while `satisfies` still
 * rejects an entry that is no `StopReason`. A reason added to the union alone would compile but be
 * refused at run time, so extend both.
 */
const STOP_REASONS: readonly unknown[] = [
  'end_turn',
  'tool_use',
  'max_tokens',
  'error',
] satisfies StopReason[];

export function isStopReason(value: unknown): value is StopReason {
  return STOP_REASONS.includes(value);
}

/**
 * Fields that the event type does not list are ignored, so a heartbeat with extra members passes.
 * An array has no `type` and ends in the default branch.
 */
export function isCloudV2StreamEvent(value: unknown): value is CloudV2StreamEvent {
  if (typeof value !== 'object' || value === null) return false;
  const event = value as Record<string, unknown>;
  switch (event.type) {
    case 'assistant_text_delta':
    case 'reasoning_delta':
      return typeof event.text === 'string';
    case 'web_search':
      return (event.status === 'started' || event.status === 'completed') && isOptionalText(event.query);
    case 'heartbeat':
      return true;
    case 'tool_use':
      return (
        typeof event.toolUseId === 'string' && typeof event.name === 'string' && event.input !== undefined
      );
    case 'usage':
      return [event.inputTokens, event.outputTokens, event.cacheReadTokens].every(isOptionalCount);
    case 'stop':
      return (
        isStopReason(event.reason) &&
        isOptionalText(event.message) &&
        (event.endTurn === undefined || typeof event.endTurn === 'boolean') &&
        isOptionalText(event.assistantMessageId)
      );
    default:
      return false;
  }
}

function isOptionalText(value: unknown): boolean {
  return value === undefined || typeof value === 'string';
}

/**
 * `Number.isFinite` converts nothing, so the string "12" is refused, as are null, NaN and
 * Infinity.
 */
function isOptionalCount(value: unknown): boolean {
  return value === undefined || Number.isFinite(value);
}
