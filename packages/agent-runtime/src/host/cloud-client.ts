/*
 * Sends one model turn to the cloud service and yields the events of its NDJSON reply. One abort
 * controller per call combines the caller's cancellation with a time limit, which is replaced as
 * the turn moves from waiting for headers to reading events or the text of a refusal. When a wait
 * fails, the caller's abort is checked first, then the limit, and other errors last. Apart from
 * aborts, failures are thrown with a failure code that tells the caller what kind of trouble it
 * was.
 */
import {
  CLOUD_V2_PROTOCOL_HEADER,
  CLOUD_V2_PROTOCOL_VERSION,
  CLOUD_V2_STREAM_PATH,
  isCloudV2StreamEvent,
  ON_BEHALF_OF_HEADER,
} from '@zolt/agent-protocol/cloud-stream';
import type { ConversationMessage } from '@zolt/agent-protocol/conversation';
import type { LearningContext } from '@zolt/agent-protocol/course/capabilities';
import { type Failure, failureError, failureOf } from '@zolt/agent-protocol/failures';
import type { ToolDefinition } from '@zolt/agent-protocol/tools';
import { cutText, shortenText } from '@zolt/agent-protocol/whole-characters';
import type {
  GenerationSettings,
  ModelProvider,
  ProviderEvent,
  ProviderTurnRequest,
} from '@zolt/runner-core/engine-types';
import { callService, type ServiceAccess, serviceAddress } from '../service-client';
import { inPieces, startLimit } from '../silent-line';
import { readNdjsonLines, throwIfAborted } from './ndjson-lines';

export interface CloudClientOptions extends ServiceAccess {
  conversationId: string;
  client: { name: string; version: string };
}

export interface CloudStreamRequest extends GenerationSettings {
  conversationId: string;
  client: { name: string; version: string };
  model: string;
  systemPrompt: string;
  tools: readonly ToolDefinition[];
  messages: ConversationMessage[];
  learningContext?: LearningContext;
}

/**
 * The timeout messages below spell out 60s and 90s as text, so a change to either limit must be
 * made there too.
 */
export const HEADERS_TIMEOUT_MS = 60_000;
export const INTER_EVENT_IDLE_MS = 90_000;
const ERROR_BODY_TIMEOUT_MS = 10_000;
const ERROR_BODY_MAX_CHARS = 500;
const QUOTED_MAX_CHARS = 200;
/**
 * Counts the error itself, so at most four causes behind it are described.
 */
const MAX_CAUSES = 5;
const UNREACHABLE: Failure = { code: 'unreachable' };
const SERVICE_TROUBLE: Failure = { code: 'serviceTrouble' };
/**
 * Matches wordings such as "context_length_exceeded", "too long" and "too_large". It is consulted
 * for status 400 only.
 */
const MENTIONS_LENGTH = /length|too[ _-]?(long|large|many tokens)/i;

/** Connects to the model through the agent cloud service. Each call sends one request, without retries. */
export function createZoltCloudClient(options: CloudClientOptions): ModelProvider {
  return { name: 'cloud', streamTurn: (request, signal) => streamTurn(options, request, signal) };
}

async function* streamTurn(
  options: CloudClientOptions,
  request: ProviderTurnRequest,
  callerSignal: AbortSignal,
): AsyncGenerator<ProviderEvent> {
  // A signal that is already aborted fires no further event, so the listener below would miss it.
  throwIfAborted(callerSignal);
  const endpoint = serviceAddress(options.baseUrl, CLOUD_V2_STREAM_PATH);
  // A controller of its own lets a time limit end the request without touching the caller's
  // signal.
  const call = new AbortController();
  const onCallerAbort = () => call.abort(callerSignal.reason);
  callerSignal.addEventListener('abort', onCallerAbort);
  // Reassigned for each phase. The upload callback and the finally block read the variable when
  // they run, so they act on the current limit.
  let limit = startLimit(call, HEADERS_TIMEOUT_MS);
  const { fetchImpl = fetch } = options;
  const onTaken = (extraMs?: number) => limit.restart(extraMs); // uploading pictures may take longer than the timeout
  const send: typeof fetch = (url, init = {}) => fetchImpl(url, inPieces(init, onTaken));
  try {
    let response: Response;
    try {
      response = await callService({ ...options, fetchImpl: send }, CLOUD_V2_STREAM_PATH, {
        method: 'POST',
        headers: headersOf(request),
        body: bodyOf(options, request),
        signal: call.signal,
      });
    } catch (error) {
      // The caller's abort and the limit both end the request through the same controller, so the
      // caller's signal is checked first to report a cancellation as such.
      throwIfAborted(callerSignal);
      if (limit.reached) {
        const message = `ZOLT Cloud v2 fetch to ${endpoint} timed out before headers arrived (60s).`;
        throw failureError(message, UNREACHABLE);
      }
      const message = `ZOLT Cloud v2 fetch to ${endpoint} failed: ${describeFetchError(error)}`;
      throw failureError(message, UNREACHABLE, { cause: error });
    }
    // The headers have arrived, so this limit must not run on into the next phase.
    limit.stop();

    if (!response.ok) {
      limit = startLimit(call, ERROR_BODY_TIMEOUT_MS);
      const text = await errorBodyOf(response, call.signal);
      // Reading the error text swallows its own failures, including an abort, so a cancellation
      // has to be raised here.
      throwIfAborted(callerSignal);
      const message = `ZOLT Cloud v2 request failed: ${response.status} ${text}`;
      throw failureError(message, refusalOf(response.status, text));
    }

    limit = startLimit(call, INTER_EVENT_IDLE_MS);
    try {
      for await (const line of readNdjsonLines(response, call.signal)) {
        // Restarted before the line is looked at, so heartbeats and empty lines also count as
        // signs of life.
        limit.restart();
        if (!line) continue;
        const event = parseEvent(line);
        if (event.type !== 'heartbeat') yield event;
      }
    } catch (error) {
      throwIfAborted(callerSignal);
      if (limit.reached) {
        const message = `ZOLT Cloud v2 stream from ${endpoint} stalled — no event for 90s.`;
        throw failureError(message, UNREACHABLE);
      }
      const message = `ZOLT Cloud v2 stream from ${endpoint} broke mid-response: ${describeFetchError(error)}`;
      // An error from parsing an event already carries its failure code, which is kept. Others,
      // such as a cut connection, count as unreachable.
      throw failureError(message, failureOf(error) ?? UNREACHABLE, { cause: error });
    }
  } finally {
    // Also runs when the consumer stops iterating early, so neither the timer nor the listener
    // outlives the turn.
    limit.stop();
    callerSignal.removeEventListener('abort', onCallerAbort);
  }
}

/**
 * Status 413 means that the conversation is too long for the service. If it is too long for the model, the status is
 * 400 and only the text tells the reason.
 */
function refusalOf(status: number, text: string): Failure {
  if (status === 401) return { code: 'signInAgain' };
  if (status === 429) return { code: 'creditsUsedUp' };
  // With status 400, "prompt is too long" gives chatTooLong; the same text with status 500 gives
  // serviceTrouble.
  const isTooLong = status === 413 || (status === 400 && MENTIONS_LENGTH.test(text));
  return { code: isTooLong ? 'chatTooLong' : 'serviceTrouble' };
}

/** Returns an error and its chain of causes in one line. */
export function describeFetchError(error: unknown): string {
  const parts: string[] = [];
  const seen = new Set<unknown>();
  let current = error;
  // The set both detects a cycle and counts the steps. For a caused by b caused by a, the result
  // is "a → b".
  while (current !== undefined && seen.size < MAX_CAUSES && !seen.has(current)) {
    seen.add(current);
    if (!(current instanceof Error)) {
      parts.push(String(current));
      // A thrown value that is not an Error has no cause to follow, so the chain ends with its
      // text.
      break;
    }
    const { code } = current as NodeJS.ErrnoException;
    parts.push(code ? `${current.message} (${code})` : current.message);
    current = current.cause;
  }
  // Covers an undefined error, which adds no parts, and a lone error with an empty message.
  const text = parts.join(' → ') || 'unknown error';
  return /econnrefused/i.test(text) ? `${text} — is the ZOLT Cloud server running? Try \`npm start\`.` : text;
}

function headersOf({ onBehalfOf }: ProviderTurnRequest): Record<string, string> {
  return {
    Accept: 'application/x-ndjson',
    [CLOUD_V2_PROTOCOL_HEADER]: CLOUD_V2_PROTOCOL_VERSION,
    ...(onBehalfOf && { [ON_BEHALF_OF_HEADER]: onBehalfOf }),
  };
}

/** Optional members may be undefined: JSON leaves them out. */
function bodyOf(
  { conversationId, client }: CloudClientOptions,
  { onBehalfOf: _header, model, systemPrompt, tools, messages, ...optional }: ProviderTurnRequest,
): CloudStreamRequest {
  // The person acted for is taken out above because it travels as a header. Whatever else the
  // request holds is passed along after the fixed members.
  return { conversationId, client, model, systemPrompt, tools, messages, ...optional };
}

function parseEvent(line: string) {
  let event: unknown;
  try {
    event = JSON.parse(line);
  } catch {
    const message = `ZOLT Cloud v2 returned non-JSON NDJSON line: ${shortenText(line, QUOTED_MAX_CHARS)}`;
    throw failureError(message, SERVICE_TROUBLE);
  }
  // Valid JSON is not enough: an object such as {"type":"done"} is refused here, so later code can
  // rely on the event's shape.
  if (!isCloudV2StreamEvent(event)) {
    throw failureError(
      `ZOLT Cloud v2 returned an event with an unrecognized shape: ${shortenText(line, QUOTED_MAX_CHARS)}`,
      SERVICE_TROUBLE,
    );
  }
  return event;
}

async function errorBodyOf(response: Response, signal: AbortSignal): Promise<string> {
  try {
    let text = '';
    for await (const line of readNdjsonLines(response, signal)) {
      // Line breaks were removed by the reader and are put back between lines. Empty lines before
      // the first text vanish.
      text += text ? `\n${line}` : line;
      // Returning here stops reading as soon as the text is long enough: 600 characters become 500
      // plus three dots.
      if (text.length > ERROR_BODY_MAX_CHARS) return `${cutText(text, ERROR_BODY_MAX_CHARS)}...`;
    }
    return text;
  } catch {
    return ''; // the status alone is enough for the error message
  }
}
