import { once } from 'node:events';
import type { ServerResponse } from 'node:http';
import { setTimeout as delay } from 'node:timers/promises';
import {
  CLOUD_V2_PROTOCOL_HEADER,
  CLOUD_V2_PROTOCOL_VERSION,
  CLOUD_V2_STREAM_PATH,
} from '@zolt/agent-protocol/cloud-stream';
import { isRecord } from '@zolt/agent-protocol/records';
import type { Account } from './accounts';
import { Refusal, type Route } from './http';
import { atReadingSpeed, type ModelReply, type ModelRequest, type ReplyStep, stepsOf } from './model-reply';
import { practiceReply } from './practice-agent/guide';

export interface ModelOptions {
  /** Returns the next scripted reply. If there is none, the practice agent answers. */
  nextReply(): ModelReply | undefined;
  isAtReadingSpeed: boolean;
  onReply(account: Account, request: ModelRequest, steps: ReplyStep[]): void;
}

export function createModelRoute({ nextReply, isAtReadingSpeed, onReply }: ModelOptions): Route {
  return {
    method: 'POST',
    path: new RegExp(`^${CLOUD_V2_STREAM_PATH}$`),
    async answer({ account, headers, body }, response) {
      if (headers[CLOUD_V2_PROTOCOL_HEADER.toLowerCase()] !== CLOUD_V2_PROTOCOL_VERSION) {
        throw new Refusal(400, 'unsupported_protocol_version');
      }
      if (!isModelRequest(body)) throw new Refusal(400, 'invalid_request');

      let reply = nextReply() ?? practiceReply(body);
      if (typeof reply === 'function') reply = reply(body);
      if (typeof reply === 'object' && 'status' in reply) {
        response.writeHead(reply.status).end(reply.body);
        return;
      }
      const steps = stepsOf(reply);
      onReply(account, body, steps);
      response.writeHead(200, { 'Content-Type': 'application/x-ndjson' });
      response.flushHeaders();
      await play(isAtReadingSpeed ? atReadingSpeed(steps) : steps, response);
    },
  };
}

async function play(steps: ReplyStep[], response: ServerResponse): Promise<void> {
  const closed = once(response, 'close');
  for (const step of steps) {
    if (response.destroyed) return;
    switch (step.type) {
      case 'pause':
        await delay(step.ms);
        break;
      case 'wait':
        await Promise.race([step.until, closed]);
        break;
      case 'line':
        await sendLine(response, step.text);
        break;
      case 'cut':
        response.destroy();
        return;
      case 'silence':
        await closed;
        return;
      default:
        await sendLine(response, JSON.stringify(step));
    }
  }
  response.end();
}

/** Resolves once the line has been sent, so that a `cut` step does not lose it. */
function sendLine(response: ServerResponse, line: string): Promise<void> {
  return new Promise((resolve) => {
    response.write(`${line}\n`, () => resolve());
  });
}

function isModelRequest(body: unknown): body is ModelRequest {
  if (!isRecord(body)) return false;
  const { conversationId, model, systemPrompt, tools, messages } = body;
  return (
    [conversationId, model, systemPrompt].every((member) => typeof member === 'string') &&
    Array.isArray(tools) &&
    Array.isArray(messages)
  );
}
